import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { isRecord } from '#shared/isRecord.ts';
import { normalizeUrl } from '../evidence/normalizeUrl.ts';
import { findUrls } from '../evidence/urlsInText.ts';

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** The web addresses of a document's content, normalised. */
export function extractUrls(content: string, artifactType: string): Set<string> {
  if (artifactType !== 'slides' && artifactType !== 'spreadsheet') return findUrls(content);
  let parsed: unknown;
  try {
    parsed = JSON.parse(content);
  } catch {
    return findUrls(content);
  }
  return artifactType === 'slides' ? urlsOfSlides(parsed) : urlsOfValues(parsed);
}

function urlsOfSlides(presentation: unknown): Set<string> {
  const urls = new Set<string>();
  const addText = (text: unknown) => {
    if (typeof text === 'string') for (const url of findUrls(text)) urls.add(url);
  };
  // Pictures may stand in the document itself; only an address on the web can be made up.
  const addAddress = (address: unknown) => {
    if (typeof address === 'string' && /^https?:/i.test(address)) urls.add(normalizeUrl(address));
  };
  for (const slide of isRecord(presentation) ? listOf(presentation.slides) : []) {
    if (!isRecord(slide)) continue;
    addText(slide.notes);
    for (const element of listOf(slide.elements)) {
      if (!isRecord(element) || !isRecord(element.content)) continue;
      const { content } = element;
      addAddress(content.url);
      addAddress(content.src);
      for (const run of listOf(content.runs)) {
        if (!isRecord(run)) continue;
        addAddress(run.link);
        addText(run.text);
      }
    }
  }
  return urls;
}

/** Of every text anywhere in a value. In JSON no address runs into the next text. */
export const urlsOfValues = (value: unknown): Set<string> =>
  findUrls(typeof value === 'string' ? value : (JSON.stringify(value) ?? ''));

/** Their results are filed as evidence, or are evidence. */
const EVIDENCE_FILING_TOOLS: ReadonlySet<string> = new Set([
  'fetch_web',
  'web_search',
  'fetch_linked_content',
  'read_evidence',
  'search_evidence',
  'list_evidence',
]);

/** The output tool only repeats what the model wrote: it names the addresses that it refused. */
const resultsIn = (trace: readonly AgentEvent[]) =>
  trace.flatMap((event) => (event.type === 'tool_result' && event.tool !== 'output' ? event : []));

/** What the tools of a turn have told. */
export const textsOfResults = (trace: readonly AgentEvent[]): string[] =>
  resultsIn(trace).flatMap(({ output }) =>
    isRecord(output) && output.error ? [] : (JSON.stringify(output) ?? []),
  );

/** What the author has read besides, such as a file or a list of the owner's. The newest first. */
export const otherSources = (trace: readonly AgentEvent[]): { title: string; content: string }[] =>
  resultsIn(trace)
    .flatMap((event) =>
      EVIDENCE_FILING_TOOLS.has(event.tool)
        ? []
        : textsOfResults([event]).map((content) => ({ title: event.tool, content })),
    )
    .reverse();

/** The addresses in a turn's tool results, by whether the tool files what it finds. */
export function partitionTraceUrls(trace: readonly AgentEvent[]) {
  const evidenceToolUrls = new Set<string>();
  const otherToolUrls = new Set<string>();
  for (const event of resultsIn(trace)) {
    const filesEvidence = EVIDENCE_FILING_TOOLS.has(event.tool);
    // So does a fetch that failed: asking for a made-up address does not give it a source.
    if (filesEvidence && isRecord(event.output) && event.output.error) continue;
    const urls = filesEvidence ? evidenceToolUrls : otherToolUrls;
    for (const url of urlsOfValues(event.output)) urls.add(url);
  }
  return { evidenceToolUrls, otherToolUrls };
}
