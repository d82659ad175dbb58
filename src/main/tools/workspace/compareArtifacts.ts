import { createPatch, diffLines } from 'diff';
import { and, eq } from 'drizzle-orm';
import { artifacts, getDb } from '#main/db/index.ts';
import { MAX_TOOL_RESULT_CHARS } from '#shared/runLimits.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { artifactText } from '../search/artifactText.ts';

/** In milliseconds. Long texts with nothing in common would hold everything else up. */
const DIFF_TIMEOUT = 2000;

const ID_PATTERN = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

export const compareArtifacts: ToolDefinition = {
  name: 'compare_artifacts',
  description:
    'Compare two texts line by line. Each side is the id of a document or the text itself. "summary" counts the changes, "unified" shows them.',
  inputSchema: {
    type: 'object',
    properties: {
      left: { type: 'string', description: 'The older one: a document id or a text' },
      right: { type: 'string', description: 'The newer one: a document id or a text' },
      mode: { type: 'string', enum: ['summary', 'unified'], description: 'Default: summary' },
    },
    required: ['left', 'right'],
  },
  sideEffects: 'internal_read',
  sideEffectClass: 'read',
  riskLevel: 'low',
  reliability: 'idempotent_read',
  permissionCategory: 'read_artifacts',
  parallelSafe: true,
  async execute(input, { workspaceId }) {
    if (typeof input.left !== 'string' || typeof input.right !== 'string') {
      return { error: 'Both left and right are required' };
    }
    const left = resolveText(input.left, workspaceId);
    if ('error' in left) return left;
    const right = resolveText(input.right, workspaceId);
    if ('error' in right) return right;
    const labels = { left: left.label, right: right.label };
    return input.mode === 'unified'
      ? compareUnified(left.text, right.text, labels)
      : compareInNumbers(left.text, right.text, labels);
  },
};

/** The text that an argument means: that of a document by its id, or the argument itself. */
export function resolveText(
  value: string,
  workspaceId: string,
): { text: string; label: string } | { error: string } {
  if (!ID_PATTERN.test(value)) return { text: value, label: 'inline' };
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

const tooDifferent = { error: 'The two texts have too little in common to be compared line by line.' };

function compareUnified(left: string, right: string, labels: Labels) {
  const patch = createPatch(labels.left, left, right, 'left', 'right', { timeout: DIFF_TIMEOUT });
  if (patch === undefined) return tooDifferent;
  const truncated = patch.length > MAX_TOOL_RESULT_CHARS;
  return { mode: 'unified', ...labels, diff: patch.slice(0, MAX_TOOL_RESULT_CHARS), truncated };
}

function compareInNumbers(left: string, right: string, labels: Labels) {
  const parts = diffLines(left, right, { timeout: DIFF_TIMEOUT });
  if (parts === undefined) return tooDifferent;
  let linesAdded = 0;
  let linesRemoved = 0;
  let sectionsChanged = 0;
  let isInSection = false;
  for (const { added, removed, count } of parts) {
    if (added) linesAdded += count;
    if (removed) linesRemoved += count;
    const isChanged = added || removed;
    if (isChanged && !isInSection) sectionsChanged++;
    isInSection = isChanged;
  }
  const identical = linesAdded === 0 && linesRemoved === 0;
  return { mode: 'summary', ...labels, identical, linesAdded, linesRemoved, sectionsChanged };
}
