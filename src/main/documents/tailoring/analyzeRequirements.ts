/** From a text of requirements to the checks that a document has to pass. */
import { z } from 'zod';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { modelForDrafts } from '#main/models/index.ts';
import { markdownOf } from '#shared/documents/index.ts';
import { generateId } from '#shared/ids.ts';
import { type AnalysedCheck, TailorCheckSchema } from '#shared/schemas/tailoring.ts';
import { askForRecord } from '../generation/askModel.ts';
import { resolveWritingContext } from '../writing/writingContext.ts';
import { requireBase } from './checks.ts';
import { inParallel } from './inParallel.ts';
import { buildTailorAnalyzePrompt } from './prompts.ts';

const log = createLogger('tailoring');

const MAX_CHECKS = 500;
const ANSWER_TOKENS = 16_000;
/** The base goes along with every chunk. What lies beyond is judged as not covered. */
const BASE_CHARS = 120_000;
const QUERY_CHARS = 2000;

const orNothing = z
  .string()
  .nullish()
  .transform((text) => text?.trim() || undefined);
const AnalysisSchema = z.object({
  detectedKind: orNothing,
  checks: z.array(
    TailorCheckSchema.omit({ id: true, status: true, regenCount: true }).extend({
      sourceRef: orNothing,
      targetSection: orNothing,
    }),
  ),
});

const HEADINGS = [
  /^#{1,6}\s+\S/,
  /^section\s+[a-z\d]/i,
  /^[A-Z]\.\d/,
  /^[A-Z]\.\s+\S/,
  /^\d+(\.\d+)*[.)]\s+\S/,
];

type FoundCheck = Omit<AnalysedCheck, 'id'>;

export async function tailorAnalyze(input: {
  baseArtifactId: string;
  workspaceId: string;
  requirementsText: string;
}): Promise<{ checks: AnalysedCheck[]; detectedKind?: string; incomplete: boolean }> {
  const { workspaceId, requirementsText } = input;
  const base = requireBase(input.baseArtifactId, workspaceId);
  const chunks = chunkRequirements(requirementsText);
  if (chunks.length === 0) throw new ServiceError('BAD_REQUEST', 'Paste or load the requirements first.');
  const model = modelForDrafts(workspaceId);
  const intent = `Tailor "${base.name}" to these requirements:\n${requirementsText.slice(0, QUERY_CHARS).toWellFormed()}`;
  const prompt = buildTailorAnalyzePrompt(await resolveWritingContext({ intent, workspaceId, model }));
  // The copy will open with the unsaved edits as well.
  const baseText = markdownOf(base.draftContent ?? base.content, base.contentFormat);
  const current = `CURRENT DOCUMENT:\n<document>\n${baseText.slice(0, BASE_CHARS).toWellFormed()}\n</document>`;

  const answers: (z.infer<typeof AnalysisSchema> | undefined)[] = chunks.map(() => undefined);
  const failures: unknown[] = [];
  const call = { model, workspaceId, maxTokens: ANSWER_TOKENS };
  const analyse = (chunk: string) =>
    askForRecord(
      call,
      prompt,
      `${current}\n\nREQUIREMENTS:\n<requirements>\n${chunk}\n</requirements>`,
      AnalysisSchema,
    );
  for await (const { index, result, error } of inParallel(chunks, analyse)) {
    answers[index] = result;
    if (result) continue;
    log.warn({ err: error, index }, 'A part of the requirements was not analysed');
    failures.push(error);
  }
  if (failures.length === chunks.length) throw failures[0];

  const groups = answers.map((answer) => answer?.checks ?? []);
  const checks = mergeChecks(groups);
  return {
    checks: checks.map((check) => ({ ...check, id: generateId() })),
    detectedKind: answers.find((answer) => answer?.detectedKind)?.detectedKind,
    incomplete: failures.length > 0 || mergeChecks(groups, Infinity).length > checks.length,
  };
}

const isHeadingLike = (line: string): boolean => HEADINGS.some((form) => form.test(line.trim()));

/** Cuts at headings where it can. Every part of the text is in a chunk: a long text gets larger ones. */
export function chunkRequirements(
  requirements: string,
  { maxChars = 6000, overlap = 200, maxChunks = 12 } = {},
): string[] {
  const text = requirements.trim();
  if (text.length <= maxChars) return text === '' ? [] : [text];

  const segments: string[][] = [];
  for (const line of text.split('\n')) {
    const last = segments.at(-1);
    if (last && !isHeadingLike(line)) last.push(line);
    else segments.push([line]);
  }

  const chunks: string[] = [];
  let buffer = '';
  for (const segment of segments.map((lines) => lines.join('\n'))) {
    if (buffer !== '' && buffer.length + segment.length + 1 > maxChars) {
      chunks.push(buffer);
      buffer = '';
    }
    if (segment.length > maxChars) chunks.push(...sizeSplit(segment, maxChars, overlap));
    else buffer = buffer === '' ? segment : `${buffer}\n${segment}`;
  }
  if (buffer !== '') chunks.push(buffer);
  if (chunks.length <= maxChunks) return chunks;
  return sizeSplit(text, Math.ceil(text.length / maxChunks) + 1 + overlap, overlap, maxChunks);
}

function sizeSplit(text: string, maxChars: number, overlap: number, maxPieces = Infinity): string[] {
  const pieces: string[] = [];
  for (let start = 0; ;) {
    let end = pieces.length + 1 >= maxPieces ? text.length : Math.min(start + maxChars, text.length);
    const blank = text.lastIndexOf(' ', end);
    if (end < text.length && blank - start > maxChars / 2) end = blank;
    // The cut may fall inside a character, and model vendors refuse half of one.
    const piece = text.slice(start, end).toWellFormed().trim();
    if (piece !== '') pieces.push(piece);
    if (end === text.length) return pieces;
    start = Math.max(end - overlap, start + 1);
  }
}

/** Signs and the points within numbers stay: "≤ 1.5" is neither "≥ 1.5" nor "≤ 15". */
const normText = (text: string): string =>
  text
    .toLowerCase()
    .replaceAll(/[^\p{L}\p{N}\p{S}%]+/gu, ' ')
    .trim();

const LEAST_COVERED_FIRST = ['failing', 'partial', 'passing'];
const reconcileCoverage = (a: FoundCheck['coverage'], b: FoundCheck['coverage']) =>
  LEAST_COVERED_FIRST.indexOf(a) <= LEAST_COVERED_FIRST.indexOf(b) ? a : b;

export function mergeChecks(groups: FoundCheck[][], cap = MAX_CHECKS): FoundCheck[] {
  const byText = new Map<string, FoundCheck>();
  for (const check of groups.flat()) {
    const key = normText(check.text);
    const first = byText.get(key);
    if (first) {
      first.coverage = reconcileCoverage(first.coverage, check.coverage);
      first.blocking ||= check.blocking;
    } else if (key !== '') byText.set(key, { ...check });
  }
  const all = [...byText.values()];
  const kept =
    all.length > cap ? all.toSorted((a, b) => Number(b.blocking) - Number(a.blocking)).slice(0, cap) : all;

  const used = new Set<string>();
  let number = 0;
  for (const check of kept) {
    while (used.has(check.label) || check.label.trim() === '') check.label = `R-${++number}`;
    used.add(check.label);
  }
  return kept;
}
