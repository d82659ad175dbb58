/*
 * Fetches again the page behind a saved context file and hands the agent only its beginning. The
 * document's row gives the address, the extracted markdown is written as evidence for the running
 * task, and the answer carries the evidence id beside a snippet. An unknown document, one without
 * an address and a failed fetch are each answered with an error text.
 */
import { and, eq } from 'drizzle-orm';
import { z } from 'zod';
import { getDb, knowledgeDocs } from '#main/db/index.ts';
import { extractWebContent } from '#main/web/index.ts';
import { runWorkbench } from '../evidence/runWorkbench.ts';
import { defineTool } from '../registry/defineTool.ts';
import { requiredText } from '../support/parseInput.ts';

/**
 * Counted as slice and length count: a page of 2000 is returned whole with truncated false, one of
 * 2001 loses its last character and is marked.
 */
const SNIPPET_CHARS = 2000;

export const fetchLinkedContent = defineTool({
  name: 'fetch_linked_content',
  description:
    'Fetch the web page that a linked context file was made from, as it stands now. You get its start and an evidence id: read the rest with read_evidence.',
  input: z.object({ context_id: requiredText.describe('The id of the context file') }),
  sideEffects: 'external_read',
  riskLevel: 'low',
  reliability: 'idempotent_read',
  permissionCategory: 'read_artifacts',
  parallelSafe: true,
  async run({ context_id: id }, { workspaceId, task, signal }) {
    const { title, sourceUrl } = knowledgeDocs;
    // The workspace is part of the condition, so the id of a document in another workspace is
    // answered like one that does not exist.
    const doc = getDb()
      .select({ title, sourceUrl })
      .from(knowledgeDocs)
      .where(and(eq(knowledgeDocs.id, id), eq(knowledgeDocs.workspaceId, workspaceId)))
      .get();
    if (!doc) return { error: `Context file not found: ${id}` };
    const url = doc.sourceUrl;
    if (!url) return { error: 'This context file is not a linked URL' };

    try {
      // The owner saved this link, so it may lead to a computer of his own network.
      const page = await extractWebContent(url, undefined, { allowPrivateNetwork: true, signal });
      const content = page.markdownClean;
      const evidenceId = runWorkbench.writeEvidence({
        task,
        sourceTool: 'fetch_linked_content',
        url,
        title: doc.title,
        sourceDocId: id,
        content,
      });
      // Without an evidence id there is nothing for read_evidence to open, so the text is handed
      // over uncut.
      if (!evidenceId) return { result: content, sourceUrl: url, filename: doc.title };
      return {
        evidenceId,
        url,
        title: doc.title,
        snippet: content.slice(0, SNIPPET_CHARS),
        contentChars: content.length,
        truncated: content.length > SNIPPET_CHARS,
      };
    } catch (error) {
      return { error: `Failed to fetch ${url}: ${error instanceof Error ? error.message : String(error)}` };
    }
  },
});
