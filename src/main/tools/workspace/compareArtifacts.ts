/*
 * Compares two texts by line, either as a patch or as counts of changed lines. Each side is first
 * resolved to a text and a label, from a stored document or from the argument itself, and the
 * first side that fails ends the call. Both ways of comparing have a time limit and give the same
 * error when it runs out.
 */
import { createPatch, diffLines } from 'diff';
import { and, eq } from 'drizzle-orm';
import { z } from 'zod';
import { artifacts, getDb } from '#main/db/index.ts';
import { MAX_TOOL_RESULT_CHARS } from '#shared/runLimits.ts';
import { defineTool } from '../registry/defineTool.ts';
import { artifactText } from '../search/artifactText.ts';
import { choice } from '../support/parseInput.ts';

/** In milliseconds. Long texts with nothing in common would hold everything else up. */
const DIFF_TIMEOUT = 2000;

/**
 * Anchored at both ends, so a text that merely contains an id is still compared as text.
 */
const ID_PATTERN = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

export const compareArtifacts = defineTool({
  name: 'compare_artifacts',
  description: 'Compare two texts line by line. Each side is the id of a document or the text itself.',
  input: z.object({
    left: z.string().describe('The older one'),
    right: z.string().describe('The newer one'),
    mode: choice(['summary', 'unified'], 'summary').describe(
      '"unified" shows the changes, else they are counted',
    ),
  }),
  sideEffects: 'internal_read',
  riskLevel: 'low',
  reliability: 'idempotent_read',
  permissionCategory: 'read_artifacts',
  parallelSafe: true,
  run(input, { workspaceId }) {
    // The left side goes first: if both ids are unknown, the error names the left one.
    const left = resolveText(input.left, workspaceId);
    if ('error' in left) return left;
    const right = resolveText(input.right, workspaceId);
    if ('error' in right) return right;
    const labels = { left: left.label, right: right.label };
    return input.mode === 'unified'
      ? compareUnified(left.text, right.text, labels)
      : compareInNumbers(left.text, right.text, labels);
  },
});

/** The text that an argument means: that of a document by its id, or the argument itself. */
export function resolveText(
  value: string,
  workspaceId: string,
): { text: string; label: string } | { error: string } {
  // A value shaped like an id is never taken as text, even when no document has it: it then ends
  // in the error below.
  if (!ID_PATTERN.test(value)) return { text: value, label: 'inline' };
  // The workspace is part of the condition, so a document of another workspace gives the same
  // error as one that does not exist.
  const document = getDb()
    .select()
    .from(artifacts)
    .where(and(eq(artifacts.id, value), eq(artifacts.workspaceId, workspaceId)))
    .get();
  if (!document) return { error: `Artifact not found: ${value}` };
  return { text: artifactText(document), label: document.name };
}

interface Labels {
  left: string;
  right: string;
}

/**
 * The answer when `diff` gives up at the timeout and returns undefined in place of a result.
 */
const tooDifferent = { error: 'The two texts have too little in common to be compared line by line.' };

function compareUnified(left: string, right: string, labels: Labels) {
  // The first argument is the file name in the patch header, here the label of the left side. The
  // right label appears only in the returned object.
  const patch = createPatch(labels.left, left, right, 'left', 'right', { timeout: DIFF_TIMEOUT });
  if (patch === undefined) return tooDifferent;
  // Measured on the whole patch before the cut, which goes by characters and may end in the middle
  // of a line.
  const truncated = patch.length > MAX_TOOL_RESULT_CHARS;
  return { mode: 'unified', ...labels, diff: patch.slice(0, MAX_TOOL_RESULT_CHARS), truncated };
}

function compareInNumbers(left: string, right: string, labels: Labels) {
  const parts = diffLines(left, right, { timeout: DIFF_TIMEOUT });
  if (parts === undefined) return tooDifferent;
  let linesAdded = 0;
  let linesRemoved = 0;
  let sectionsChanged = 0;
  // Neighbouring changed parts count as one section, since a replaced line arrives as a removed
  // part and an added part. For 3 lines kept, 1 removed, 2 added, 4 kept and 1 added, the result
  // is 3 added, 1 removed and 2 sections.
  let isInSection = false;
  for (const { added, removed, count } of parts) {
    if (added) linesAdded += count;
    if (removed) linesRemoved += count;
    const isChanged = added || removed;
    if (isChanged && !isInSection) sectionsChanged++;
    // An unchanged part ends the section, so the next change counts as a new one.
    isInSection = isChanged;
  }
  // Two empty texts have no changed parts and count as identical.
  const identical = linesAdded === 0 && linesRemoved === 0;
  return { mode: 'summary', ...labels, identical, linesAdded, linesRemoved, sectionsChanged };
}
