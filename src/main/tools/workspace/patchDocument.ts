/*
 * Replaces text in a document whose content is a Word file, and keeps file, database row and
 * version history in step. The operations are checked by one schema, patchDocx works out the new
 * file, and a transaction then saves the old state, updates the row and puts the new file in
 * place. Only when that is through are listeners told of the change.
 */
import { and, eq } from 'drizzle-orm';
import { z } from 'zod';
import { artifacts, getDb } from '#main/db/index.ts';
import { parseOps, patchDocx, UnreadableFileError } from '#main/files/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { isKeptAsWordFile, nextContentTime } from '#shared/schemas/artifact.ts';
import { defineTool } from '../registry/defineTool.ts';
import { oneOfOrNone, requiredText } from '../support/parseInput.ts';
import { saveFileVersion } from './saveArtifactVersion.ts';

/** A dropped operation would pass as done, so all of them must be usable. */
const OpsSchema = z
  .array(
    z.object({
      op: z.literal('replace_text'),
      find: z
        .string()
        .refine((text) => text !== '', 'is required')
        .describe(
          'Text within one paragraph or table cell, without markdown marks and the number of its clause or list item. It must occur only once: add the words around it if needed.',
        ),
      replacement: z.string().describe('Plain text on one line; empty to delete'),
      scope: oneOfOrNone(['all', 'body', 'headers_footers']),
    }),
  )
  .refine((ops) => ops.length > 0, 'must not be empty');

/**
 * Used for the call itself and again in asProposal, so the owner is asked under the same rules
 * that the run keeps.
 */
const CallSchema = z.object({ artifactId: requiredText, ops: OpsSchema });

export const patchDocument = defineTool({
  name: 'patch_document',
  description:
    'Replace text inside a Word document that is kept as a file, leaving its formatting alone. The operations run in order, and either all are applied or none.',
  input: CallSchema,
  sideEffects: 'internal_write',
  riskLevel: 'medium',
  reliability: 'non_idempotent',
  permissionCategory: 'write_artifacts',
  requiresArtifactEditing: true,
  excludedArtifactTypes: ['slides', 'spreadsheet', 'html'],
  asProposal(input, { workspaceId }) {
    // What can only fail is not worth a question.
    const call = CallSchema.safeParse(input).data;
    // A call that fails the schema leaves this undefined without a query.
    const document = call && getDb().select().from(artifacts).where(isIn(workspaceId, call.artifactId)).get();
    return document && isKeptAsWordFile(document) ? { ...call } : undefined;
  },
  async run({ artifactId: id, ops }, { workspaceId }) {
    const isDocument = isIn(workspaceId, id);
    const document = getDb().select().from(artifacts).where(isDocument).get();
    const missing = { error: `Artifact not found: ${id}` };
    if (!document) return missing;
    const { name, filePath } = document;
    if (!filePath || !isKeptAsWordFile(document)) {
      return { error: 'This document is not kept as a Word file. Change it with the edit tool.' };
    }
    let outcome;
    try {
      // The new file takes its place only when the callback calls replaceFile. If the row has gone
      // in the meantime, the callback returns before that and the file is left alone.
      outcome = await patchDocx(filePath, parseOps(ops), ({ content, fileSize, replacements, replaceFile }) =>
        getDb().transaction((tx) => {
          // Read again: the document may have been written or deleted while the file was patched.
          const before = tx.select().from(artifacts).where(isDocument).get();
          if (!before) return missing;
          // Must come before replaceFile, as the version takes its copy from the file at this
          // path.
          saveFileVersion(id, { ...before, filePath }, "Before an agent's edit");
          const now = nextContentTime(before);
          tx.update(artifacts)
            .set({ content, fileSize, lastModified: now, contentModifiedAt: now })
            .where(isDocument)
            .run();
          // Last in the transaction: if it throws, the version and the new row are rolled back. A
          // file already replaced could not be taken back that way by a later failure.
          replaceFile();
          return { id, name, replacements };
        }),
      );
    } catch (error) {
      // Only an unreadable file is something to tell the agent. Any other error goes on to the
      // caller.
      if (error instanceof UnreadableFileError) return { error: error.message };
      throw error;
    }
    if ('failure' in outcome) {
      return { error: `${outcome.failure}. Nothing was changed: give a text that occurs exactly once.` };
    }
    // An answer that the document is missing has no replacements, so no change is announced for
    // it. The transaction is over by now, and listeners read the new row.
    if ('replacements' in outcome) eventBus.emit({ type: 'artifact.updated', artifactId: id });
    return outcome;
  },
});

/**
 * Each read and write of the row here goes through this condition, so an id from another workspace
 * finds nothing.
 */
const isIn = (workspaceId: string, id: string) =>
  and(eq(artifacts.id, id), eq(artifacts.workspaceId, workspaceId));
