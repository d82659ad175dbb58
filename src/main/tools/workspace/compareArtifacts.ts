import { createPatch, diffLines } from 'diff';
import { MAX_TOOL_RESULT_CHARS } from '#shared/runLimits.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { resolveText } from './resolveText.ts';

/** In milliseconds. Long texts with nothing in common would hold everything else up. */
const DIFF_TIMEOUT = 2000;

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
