import { createHash } from 'node:crypto';
import type { AgentTask } from '#main/contracts/agents.ts';
import { getArtifact, renderFile, type StoredArtifact } from '#main/documents/index.ts';
import { fileTypeOf } from '#main/lib/index.ts';
import { programRooms } from '#main/rooms/directory/index.ts';
import { toolDenier } from '#main/runtime/index.ts';
import type { KnownOfCall } from '#shared/approval/index.ts';
import { takesDocuments, writeEnclosedFile } from '#shared/email/enclosedFile.ts';
import type { ConnectionCall, DispatchOptions, ToolArgs } from './connectionCall.ts';

/** Mail services take little more in one message. */
const MAX_BYTES = 3_000_000;

export interface AttachedDocuments {
  /** For the owner's question. Another version is another question, so that no answer stands for what it did not see. */
  known: Pick<KnownOfCall, 'names' | 'documents'>;
  /** The arguments as the service gets them. */
  enclose: (input: ToolArgs) => ToolArgs;
}

/** A document that the work may read, or has written itself. */
export function documentForWork(task: AgentTask, id: string): StoredArtifact | undefined {
  const { workspaceId, runId, roomScope } = task;
  const document = getArtifact(id);
  if (document?.workspaceId !== workspaceId) return undefined;
  if (runId && document.createdByRunId === runId) return document;
  const access = roomScope && programRooms.getProgramRoomAccessSet(workspaceId, roomScope);
  const isInRoom = !access || programRooms.programRoomCanReadEntity(access, 'artifact', id);
  return isInRoom && !toolDenier(task)('get_entity') ? document : undefined;
}

/**
 * The documents that a message takes along, as files. They are written before the owner is asked: what leaves is what
 * stood there then, whatever becomes of the documents meanwhile.
 */
export async function attachDocuments(
  { integrationId = '', toolName, input }: ConnectionCall,
  { findDocument }: Pick<DispatchOptions, 'findDocument'>,
): Promise<AttachedDocuments | { refusal: string } | undefined> {
  const ids =
    takesDocuments(toolName, integrationId) && Array.isArray(input.attach) ? input.attach.map(String) : [];
  if (ids.length === 0) return undefined;
  const names: Record<string, string> = {};
  const versions: Record<string, string> = {};
  const files = new Map<string, string>();
  let size = 0;
  for (const id of new Set(ids)) {
    const document = findDocument?.(id);
    if (!document) {
      return {
        refusal: `There is no document "${id}" to attach. Nothing was sent. Attach documents by their ids.`,
      };
    }
    const { name, data } = await renderFile(document);
    const bytes = Buffer.from(data);
    size += bytes.length;
    names[id] = name;
    versions[id] = createHash('sha256')
      .update(document.content ?? '')
      .update(name)
      .digest('hex')
      .slice(0, 16);
    files.set(
      id,
      writeEnclosedFile({ name, mimeType: fileTypeOf({ filename: name }), base64: bytes.toString('base64') }),
    );
  }
  if (size > MAX_BYTES) {
    return { refusal: 'These documents are too large for an email (3 MB in all). Nothing was sent.' };
  }
  const enclose = (approved: ToolArgs): ToolArgs => ({
    ...approved,
    attach: (Array.isArray(approved.attach) ? approved.attach : []).map((id) => files.get(String(id)) ?? ''),
  });
  return { known: { names, documents: versions }, enclose };
}
