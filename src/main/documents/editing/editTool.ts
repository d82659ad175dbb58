/*
 * Defines the `edit` tool, which takes a target and a patch and changes one document, deck,
 * spreadsheet or knowledge file. `CallSchema` describes the input, and `asProposal` parses with it
 * again before it decides whether the owner should be asked. It tries the operations on the
 * current text and returns a call to put to the owner, returns `undefined`, or throws for the
 * agent to correct. The edit itself is made by `run`, which hands the patch to the function for
 * its target.
 */
import { z } from 'zod';
import { defineTool, isEditOperation } from '#main/tools/index.ts';
import {
  editableKind,
  editArtifact,
  editContextFile,
  findContextFile,
  findTarget,
  newNameOf,
  normalizeOperationsEnvelope,
} from './editTargets.ts';
import { previewOperations } from './previewEdit.ts';
import { isNothingLeft, spareNewText } from './spareNewText.ts';

const EDIT_TARGETS = ['document', 'slides', 'spreadsheet', 'context_file'] as const;

/**
 * The patch is a loose object so that unknown keys survive parsing; otherwise operation fields
 * written beside `operations` would be lost before `normalizeOperationsEnvelope` sees them. A
 * missing `operations` becomes null.
 */
const CallSchema = z.object({
  target: z.enum(EDIT_TARGETS),
  patch: z.looseObject({
    artifactId: z.string().optional().describe('Default: the open one'),
    newName: z.string().optional().describe('Where its name no longer fits'),
    summary: z.string().optional().describe('For the owner, in one line'),
    // Models also give a single one, or write its fields beside it.
    operations: z
      .preprocess((value) => value ?? null, z.unknown())
      .meta({ type: 'array', items: { type: 'object' } }),
  }),
});

const NOT_ASKED = 'Nothing was changed, and the owner was not asked.';

export const editTool = defineTool({
  name: 'edit',
  description:
    'Change a document, a slide deck or a spreadsheet, or the knowledge file that the owner has open. First read it with get_entity and forEditing: true, which shows its parts with their ids and the operations that it takes. Put all changes into one call. They are made in order; one that fails is reported, and the others still apply.',
  input: CallSchema,
  sideEffects: 'internal_write',
  riskLevel: 'medium',
  permissionCategory: 'write_artifacts',
  // Returns `undefined` where there is nothing to ask. With two operations, two errors give
  // `undefined`, while one error throws, so that the agent can send a corrected call.
  asProposal(input, task) {
    const { target, patch } = CallSchema.safeParse(input).data ?? {};
    if (!target || !patch) return undefined;
    const document =
      target === 'context_file' ? findContextFile(patch, task) : findTarget(target, patch, task);
    const operations = normalizeOperationsEnvelope(patch);
    // What can only fail is not worth a question.
    if (typeof document === 'string' || !Array.isArray(operations)) return undefined;
    const kind = editableKind(target, document);
    const newName = 'name' in document ? newNameOf(patch, document) : undefined;
    if (!newName && !operations.some((operation) => isEditOperation(kind, operation))) return undefined;
    // An unsaved draft goes before the saved content; an empty one falls through to it.
    const text = ('draftContent' in document && document.draftContent) || document.content;
    // Holds back rewrites of text that the agent has not read yet, so the preview below covers
    // only the rest.
    const spared = spareNewText(task, document.id, text, operations);
    if (isNothingLeft(spared.operations, spared.errors)) return undefined;
    const preview = previewOperations(kind, text, spared.operations as unknown[], document.workspaceId);
    const errors = [...spared.errors, ...preview.errors];
    if (errors.length > 0 && errors.length >= operations.length) return undefined;
    // The agent mends this, not the owner.
    if (errors.length > 0) throw new Error(`${NOT_ASKED} These can't be done: ${errors.join('; ')}`);
    if (!newName && preview.changes.length === 0) throw new Error(`${NOT_ASKED} It would change nothing.`);
    const { summary } = patch;
    // Reached only without errors, so the full list of operations is passed on. The id is written
    // in, so the call no longer depends on which page is open.
    return {
      target,
      patch: {
        artifactId: document.id,
        ...(newName && { newName }),
        operations,
        ...(summary !== undefined && { summary }),
      },
    };
  },
  run: ({ target, patch }, context) =>
    target === 'context_file' ? editContextFile(patch, context) : editArtifact(target, patch, context),
  refuse: (_, input) => ({
    error: 'invalid_edit_args',
    message: `edit: expected { target: "<one of: ${EDIT_TARGETS.join('|')}>", patch: {...} }; got ${JSON.stringify(input).slice(0, 200)}`,
  }),
});
