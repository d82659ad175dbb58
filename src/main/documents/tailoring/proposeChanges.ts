/**
 * Proposes changes for the checks that a tailored copy does not meet. Those of one section are met together: apart,
 * each would rewrite the same price table, and only one could be accepted. Proposals are stored nowhere.
 */
import { createLogger } from '#main/log/index.ts';
import { checkMonthlyBudget, modelForDrafts } from '#main/models/index.ts';
import {
  type Block,
  type BlockDocument,
  blockSelfText,
  documentToAddressableOutline,
  headingLevel,
  parseDocumentJson,
} from '#shared/documents/index.ts';
import {
  needsChange,
  TailorChangeSchema,
  type TailorCheck,
  type TailorStreamEvent,
  type TailorStreamInput,
} from '#shared/schemas/tailoring.ts';
import { applyEditDocumentOperations } from '../editing/blockOperations.ts';
import { askForRecord } from '../generation/askModel.ts';
import { resolveWritingContext } from '../writing/writingContext.ts';
import { requireBlockDocument } from './applyChanges.ts';
import { inParallel } from './inParallel.ts';
import { buildTailorChangePrompt } from './prompts.ts';

const log = createLogger('tailoring');

const ANSWER_TOKENS = 4000;
const QUERY_CHARS = 2000;
/** More would be too much for one answer. */
const MAX_TOGETHER = 8;
const OPERATIONS = new Set(['update_block', 'insert_blocks', 'replace_blocks', 'remove_blocks']);

export async function* tailorStream(
  { artifactId, checkIds, rejected }: TailorStreamInput,
  signal?: AbortSignal,
): AsyncGenerator<TailorStreamEvent> {
  const { workspaceId, tailorProvenance } = requireBlockDocument(artifactId, 'tailorStream');
  const checks = (tailorProvenance?.checks ?? []).filter(
    (check) => needsChange(check) && (checkIds?.includes(check.id) ?? true),
  );
  if (checks.length === 0) return yield { type: 'done', failed: 0 };
  const model = modelForDrafts(workspaceId);
  checkMonthlyBudget(workspaceId);
  const wanted = checks.map(({ text }) => text).join('\n');
  const intent = `Past answers to these requirements:\n${wanted.slice(0, QUERY_CHARS).toWellFormed()}`;
  const context = await resolveWritingContext({ intent, workspaceId, model, signal });

  const propose = async (together: TailorCheck[]) => {
    // Read for each call, since the owner accepts changes while others are still being written.
    const { content } = requireBlockDocument(artifactId, 'tailorStream');
    const answer = await askForRecord(
      { model, workspaceId, maxTokens: ANSWER_TOKENS, signal },
      buildTailorChangePrompt(context),
      describeTask(parseDocumentJson(content), together, rejected),
      answerThatFits(content),
    );
    const [checkId = '', ...checkIds] = together.map(({ id }) => id);
    // Without any of the owner's material, there is nothing that it could have been verified against.
    const verification = context ? answer.verification : ('review' as const);
    return { ...answer, checkId, ...(checkIds.length > 0 && { checkIds }), verification };
  };

  const groups = bySection(checks);
  let failed = 0;
  for await (const { index, result: change, error } of inParallel(groups, propose)) {
    if (signal?.aborted) return;
    if (change) {
      yield { type: 'change-ready', change };
    } else {
      log.warn({ err: error, artifactId }, 'No change could be proposed for a check');
      failed += groups[index]?.length ?? 0;
    }
  }
  yield { type: 'done', failed };
}

/** Checks without a section stand alone. */
function bySection(checks: TailorCheck[]): TailorCheck[][] {
  const groups = Map.groupBy(
    checks,
    ({ id, targetSection = '' }) => titleKey(targetSection) || `check ${id}`,
  );
  return [...groups.values()].flatMap((together) =>
    Array.from({ length: Math.ceil(together.length / MAX_TOGETHER) }, (_, at) =>
      together.slice(at * MAX_TOGETHER, (at + 1) * MAX_TOGETHER),
    ),
  );
}

/** Tried on the document, so that the model hears what is wrong and the owner sees only what can be applied. */
const answerThatFits = (content: string) =>
  TailorChangeSchema.omit({ checkId: true, checkIds: true }).superRefine(({ operations }, issues) => {
    const { errors, changed } = applyEditDocumentOperations(content, operations);
    if (operations.some(({ op }) => !OPERATIONS.has(op))) errors.push('use only the four listed operations');
    if (errors.length > 0 || !changed) issues.addIssue(errors.join('; ') || 'the operations change nothing');
  });

const isHeading = ({ type }: Block) => type === 'heading';
const titleKey = (text: string) => text.toLowerCase().replaceAll(/^[\d.)\s]+|[^\p{L}\p{N}]+/gu, '');

/** The heading at `start` and everything under it. */
function sectionAt(blocks: Block[], start: number): Block[] {
  const [heading, ...rest] = blocks.slice(start);
  if (!heading) return [];
  const end = rest.findIndex((block) => isHeading(block) && headingLevel(block) <= headingLevel(heading));
  return [heading, ...(end < 0 ? rest : rest.slice(0, end))];
}

function describeTask(document: BlockDocument, checks: TailorCheck[], rejected: string | undefined): string {
  const { blocks } = document;
  const lines = (some: Block[]) => documentToAddressableOutline({ ...document, blocks: some });
  // With only a heading's id, a new section would land between that heading and its text.
  const outline = blocks.flatMap((block, at) =>
    isHeading(block)
      ? [
          `${lines([{ ...block, children: [] }])} (its section ends with [${sectionAt(blocks, at).at(-1)?.id}])`,
        ]
      : [],
  );
  const wanted = titleKey(checks[0]?.targetSection ?? '');
  const start = blocks.findIndex(
    (block) => wanted !== '' && isHeading(block) && titleKey(blockSelfText(block)) === wanted,
  );
  const withoutMatch = outline.length === 0 ? blocks : [];
  const section = start < 0 ? withoutMatch : sectionAt(blocks, start);
  return [
    `OUTLINE:\n${outline.join('\n') || '(no headings)'}`,
    `TARGET SECTION:\n${lines(section) || '(none matches)'}`,
    `CHECK:\n${checks.map(({ label, text, targetSection }) => JSON.stringify({ label, text, targetSection })).join('\n')}`,
    ...(rejected ? [`The owner turned this proposal down, so take another approach:\n${rejected}`] : []),
  ].join('\n\n');
}
