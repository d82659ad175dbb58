import type { AgentTask } from '#main/contracts/agents.ts';
import { findUrls, runWorkbench } from '#main/tools/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { flattenText, structuredRecords } from './structuredRecords.ts';

const MAX_EVIDENCE_PER_CALL = 25;
/** Most mails have a link, and all that they say may be cited. */
const SNIPPET_WINDOW = 4000;
/** A price or a rating is a source too. */
const MIN_DOC_CHARS = 20;
/** Of a text; the addresses in it are more than are kept. */
const MAX_SEARCHED_CHARS = 300_000;

export interface ExternalizedResult {
  route: 'evidence';
  count: number;
  evidenceIds: string[];
}

/** Files what a connection's tool returned, so that links to it can be traced and the text read again. */
export function externalizeMcpResult(
  task: AgentTask,
  toolName: string,
  result: unknown,
): ExternalizedResult | undefined {
  if (isRecord(result) && textOf(result.error)) return undefined;
  const evidenceIds: string[] = [];
  const written = new Set<string>();
  const write = (content: string, url?: string, title?: string) => {
    const key = url ?? `doc:${content.slice(0, 100)}`;
    if (evidenceIds.length >= MAX_EVIDENCE_PER_CALL || written.has(key)) return;
    written.add(key);
    const id = runWorkbench.writeEvidence({ task, sourceTool: toolName, url, title, content });
    if (id) evidenceIds.push(id);
  };

  const records = structuredRecords(result);
  for (const { url, title, content } of records) write(content, url, title);
  if (records.length === 0) {
    const text = flattenText(result);
    const urls = findUrls(text.slice(0, MAX_SEARCHED_CHARS));
    for (const url of urls) write(snippetAround(text, url), url);
    if (urls.size === 0 && text.trim().length >= MIN_DOC_CHARS) write(text);
  }
  return evidenceIds.length > 0 ? { route: 'evidence', count: evidenceIds.length, evidenceIds } : undefined;
}

function snippetAround(text: string, url: string): string {
  const at = text.indexOf(url);
  if (at === -1) return text.slice(0, SNIPPET_WINDOW);
  return text.slice(Math.max(0, at - SNIPPET_WINDOW / 2), at + SNIPPET_WINDOW / 2);
}
