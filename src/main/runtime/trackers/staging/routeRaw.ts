/*
 * Turns a tool result that holds one page or document into an evidence handle. It picks out the
 * text, writes it to the evidence store unless the tool has already done so, and answers a short
 * preview with the id to read the rest by. A result with neither an id nor text answers undefined
 * and writes nothing.
 */
import type { AgentTask } from '#main/contracts/agents.ts';
import { runWorkbench } from '#main/tools/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { StageOutcome } from './stageOutcome.ts';

const CONTENT_FIELDS = ['content', 'snippet', 'text'];
const RAW_PREVIEW_CHARS = 500;

/** Keeps a page or a document as evidence. */
export function routeRaw(task: AgentTask, toolName: string, result: unknown): StageOutcome | undefined {
  if (!isRecord(result)) return undefined;
  const textIn = (field: string) => (typeof result[field] === 'string' ? result[field] : undefined);
  const url = textIn('url');
  const title = textIn('title');
  // An empty string does not count as found, so { content: '', text: 'A' } gives 'text'.
  const contentField = CONTENT_FIELDS.find((field) => textIn(field));
  const content = contentField && textIn(contentField);
  const written = textIn('evidenceId');
  const evidence = content && { task, sourceTool: toolName, url, title, content };
  // An id that the tool brings along wins, or the same page would be stored twice.
  const evidenceId = written || (evidence ? runWorkbench.writeEvidence(evidence) : null);
  if (!evidenceId) return undefined;

  const { contentChars } = result;
  // With contentChars 9000 and 500 characters shown, the result is cut and the hint names offset
  // 500.
  const isCut = typeof contentChars === 'number' && content !== undefined && contentChars > content.length;
  const bytes = typeof contentChars === 'number' ? contentChars : content && Buffer.byteLength(content);
  return {
    route: 'evidence',
    count: 1,
    // The tool may have filed more than it shows; what it shows is then all that the result adds.
    storedFields: contentField && !written ? [contentField] : [],
    handle: {
      evidenceId,
      ...(url && { url }),
      ...(title && { title }),
      ...(bytes !== undefined && { bytes }),
      ...(content && { previewSnippet: content.slice(0, RAW_PREVIEW_CHARS) }),
      hint:
        `Full content stored as evidence. Call read_evidence({ evidenceId: "${evidenceId}" }) to re-read it instead ` +
        `of recalling from memory. Cite the URL from this handle, not from memory.${isCut ? ` The rest begins at offset ${content.length}.` : ''}`,
    },
  };
}
