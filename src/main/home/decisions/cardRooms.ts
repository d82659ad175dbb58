/** The room that a card belongs to, and the teammate whom the owner sees behind it. */
import { listAllPrograms, localProgramDefinition, roomRowById } from '#main/rooms/definitions/index.ts';
import { requestOfRun } from '#main/rooms/requests/index.ts';
import { resolveProgramIdForPlaybook } from '#main/rooms/workspace/index.ts';
import type { DecisionCard } from '#shared/feed/index.ts';
import { personaForAgent, resolvePersona } from '#shared/rooms/index.ts';

interface OwnedRun {
  id: string;
  workspaceId: string;
  playbookId: string;
  roomId: string | null;
  taskTitle: string | null;
}

/**
 * The first step that gives an id wins: the room, then the run's playbook, then the task title,
 * where a null title is tested as empty text. Where none fits, the card goes without a program.
 */
export function programForRun({
  id,
  workspaceId,
  roomId,
  playbookId,
  taskTitle,
}: OwnedRun): string | undefined {
  const room = roomRowById(workspaceId, requestOfRun(workspaceId, id)?.roomId ?? roomId ?? '');
  return (
    room?.programId ??
    resolveProgramIdForPlaybook(workspaceId, playbookId) ??
    listAllPrograms(workspaceId).find(
      ({ gateTaskTitlePattern: pattern }) => pattern && new RegExp(pattern, 'i').test(taskTitle ?? ''),
    )?.id
  );
}

/** A draft of a bid has no agent yet: its face in the room goes by this word. */
const attributionLabel = ({ kind, agentName }: DecisionCard): string =>
  agentName ?? (kind === 'rfp_deadline' ? 'proposal' : '');

export function attachDecisionTeammates(workspaceId: string, cards: readonly DecisionCard[]): DecisionCard[] {
  // Lives for one call, so that cards of one program share a lookup. Asking `has` remembers a
  // program without a definition too, where `get` would look it up again.
  const programs = new Map<string, ReturnType<typeof localProgramDefinition>>();
  const programOf = (id: string) => {
    if (!programs.has(id)) programs.set(id, localProgramDefinition(workspaceId, id));
    return programs.get(id);
  };
  return cards.map((card) => {
    const { programId, agentName } = card;
    const program = programId ? programOf(programId) : undefined;
    // Also covers a program that has no definition: the teammate is then the bare agent name, or
    // null.
    if (!program?.personas.length)
      return { ...card, teammate: agentName ? { name: agentName, iconKey: null, colorKey: null } : null };
    // Matches by name, with an empty id. Where that gives nothing, `attributionLabel` picks the
    // word: a bid draft without an agent is resolved as 'proposal'.
    const { name, iconKey, colorKey } =
      personaForAgent({ id: '', name: agentName ?? '' }, program) ??
      resolvePersona(attributionLabel(card), program);
    return { ...card, teammate: { name, iconKey, colorKey } };
  });
}
