import { and, eq } from 'drizzle-orm';
import { artifacts, getDb } from '#main/db/index.ts';
import { parseOps, patchDocx, UnreadableFileError } from '#main/files/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { isKeptAsWordFile, nextContentTime } from '#shared/schemas/artifact.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { saveFileVersion } from './saveArtifactVersion.ts';

export const patchDocument: ToolDefinition = {
  name: 'patch_document',
  description:
    'Replace text inside a Word document that is kept as a file, leaving its formatting alone. The operations run in order, and either all are applied or none.',
  inputSchema: {
    type: 'object',
    properties: {
      artifactId: { type: 'string', description: 'The id of the Word document' },
      ops: {
        type: 'array',
        items: {
          type: 'object',
          properties: {
            op: { type: 'string', enum: ['replace_text'] },
            find: {
              type: 'string',
              description:
                'Text within one paragraph or table cell, without markdown marks. It must occur only once: add the words around it if needed.',
            },
            replacement: { type: 'string', description: 'Plain text on one line; empty to delete' },
            scope: { type: 'string', enum: ['all', 'body', 'headers_footers'], description: 'Default: all' },
          },
          required: ['op', 'find', 'replacement'],
        },
      },
    },
    required: ['artifactId', 'ops'],
  },
  sideEffects: 'internal_write',
  sideEffectClass: 'write',
  riskLevel: 'medium',
  reliability: 'non_idempotent',
  permissionCategory: 'write_artifacts',
  requiresArtifactEditing: true,
  excludedArtifactTypes: ['slides', 'spreadsheet', 'html'],
  asProposal(input, { workspaceId }) {
    const document = getDb().select().from(artifacts).where(isIn(workspaceId, input.artifactId)).get();
    // What can only fail is not worth a question.
    const canWork = document && isKeptAsWordFile(document) && isWhole(input.ops, parseOps(input.ops).length);
    return canWork ? { artifactId: document.id, ops: input.ops } : undefined;
  },
  async execute(input, { workspaceId }) {
    const id = String(input.artifactId);
    const isDocument = isIn(workspaceId, id);
    const document = getDb().select().from(artifacts).where(isDocument).get();
    const missing = { error: `Artifact not found: ${id}` };
    if (!document) return missing;
    const { name, filePath } = document;
    if (!filePath || !isKeptAsWordFile(document)) {
      return { error: 'This document is not kept as a Word file. Change it with the edit tool.' };
    }
    const ops = parseOps(input.ops);
    if (!isWhole(input.ops, ops.length)) {
      return {
        error: 'ops must be a list of { op: "replace_text", find, replacement }, each with a text to find.',
      };
    }

    let outcome;
    try {
      outcome = await patchDocx(filePath, ops, ({ content, fileSize, replacements, replaceFile }) =>
        getDb().transaction((tx) => {
          // Read again: the document may have been written or deleted while the file was patched.
          const before = tx.select().from(artifacts).where(isDocument).get();
          if (!before) return missing;
          saveFileVersion(id, { ...before, filePath }, "Before an agent's edit");
          const now = nextContentTime(before);
          tx.update(artifacts)
            .set({ content, fileSize, lastModified: now, contentModifiedAt: now })
            .where(isDocument)
            .run();
          replaceFile();
          return { id, name, replacements };
        }),
      );
    } catch (error) {
      if (error instanceof UnreadableFileError) return { error: error.message };
      throw error;
    }
    if ('failure' in outcome) {
      return { error: `${outcome.failure}. Nothing was changed: give a text that occurs exactly once.` };
    }
    if ('replacements' in outcome) eventBus.emit({ type: 'artifact.updated', artifactId: id });
    return outcome;
  },
};

const isIn = (workspaceId: string, id: unknown) =>
  and(eq(artifacts.id, String(id)), eq(artifacts.workspaceId, workspaceId));

/** A dropped operation would pass as done, and a replacement that is no text would delete what was found. */
const isWhole = (raw: unknown, usable: number): boolean =>
  Array.isArray(raw) &&
  usable > 0 &&
  raw.length === usable &&
  raw.every((op) => isRecord(op) && typeof op.replacement === 'string');
