import { isRecord } from '#shared/isRecord.ts';

export interface OutputDocumentDecision {
  save: boolean;
  reason:
    | 'room_request'
    | 'draft_reply'
    | 'workspace_destination'
    | 'destination_not_workspace'
    | 'no_declared_destination';
}

/** Whether the text that a run ends with becomes a document: only when the playbook sends it to the workspace. */
export function decideRunOutputDocument({
  roomScoped,
  runInputs = {},
  playbook,
}: {
  roomScoped?: boolean;
  runInputs?: Record<string, unknown>;
  playbook?: { outputDestination?: unknown } | undefined;
}): OutputDocumentDecision {
  const { roomRequestId, roomId, replyContext } = runInputs;
  if (roomScoped || typeof roomRequestId === 'string' || typeof roomId === 'string') {
    return { save: false, reason: 'room_request' };
  }
  if (replyContext) return { save: false, reason: 'draft_reply' };
  const destination = playbook?.outputDestination;
  const kind = isRecord(destination) ? destination.kind : undefined;
  if (kind === 'workspace_folder') return { save: true, reason: 'workspace_destination' };
  return {
    save: false,
    reason: typeof kind === 'string' ? 'destination_not_workspace' : 'no_declared_destination',
  };
}

/** Whether a document that the run's agent makes is kept, as the tool that saves it decides: in a room each one is. */
export const keepsDocuments = (
  { roomId, inputs }: { roomId: string | null; inputs: Record<string, unknown> },
  playbook: { outputDestination?: unknown },
): boolean => Boolean(roomId) || decideRunOutputDocument({ runInputs: inputs, playbook }).save;
