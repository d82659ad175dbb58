/*
 * Stores the answers to a pack's setup questions inside the inputs of its playbooks and reads them
 * back from there. Saving checks that the pack declares the input and is installed, normalizes the
 * text, then writes it to the playbooks that take the input. Reading gathers the inputs of the
 * same name and joins them to the declaration. The pair answerOf and withAnswer decides which
 * field of an input holds its answer, and the pack upgrade uses both to carry answers into a newer
 * template.
 */
import { getDb } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { getSolutionPack, SOLUTION_PACKS } from '#shared/packs/catalog.ts';
import { MAX_TICKERS, parseTickerList } from '#shared/packs/index.ts';
import type { SolutionPack } from '#shared/packs/solutionPack.ts';
import type { PlaybookParam } from '#shared/schemas/playbookParam.ts';
import { installedRecord, packPlaybooks, writePlaybook } from './packs.ts';

// An answer has no table: it is the value that the input of its name has in each of the pack's playbooks.

const MAX_ANSWER_CHARS = 2000;
/**
 * Caps how many rejected entries an error message quotes, not how many may be wrong.
 */
const MAX_NAMED_TOKENS = 3;

type SetupInput = NonNullable<SolutionPack['setupInputs']>[number];
type Answer = string | number | boolean;

/** What a run takes for the input when it is given nothing. A blank is no answer. */
export function answerOf({ kind, value, defaultValue }: PlaybookParam): Answer | null {
  // A constant uses its value and falls back to its default. For other kinds a stored value is
  // ignored.
  const answer = kind === 'constant' ? (value ?? defaultValue) : defaultValue;
  // Trimming serves the test alone: a string with text comes back with its outer spaces.
  if (typeof answer === 'string') return answer.trim() ? answer : null;
  // Zero and false are real answers, so the type is tested rather than truthiness.
  return typeof answer === 'number' || typeof answer === 'boolean' ? answer : null;
}

/**
 * Must write the field that answerOf reads first for the kind, or a saved answer would read back
 * as missing. It returns a copy and leaves the given input as it was.
 */
export const withAnswer = (param: PlaybookParam, answer: Answer): PlaybookParam =>
  param.kind === 'constant' ? { ...param, value: answer } : { ...param, defaultValue: answer };

/** An input counts as answered when every playbook that takes it has the answer. */
export function readPackSetupInputs(
  workspaceId: string,
  packId: string,
): (SetupInput & { value: string | null })[] {
  const declared = getSolutionPack(packId)?.setupInputs;
  // An unknown pack, one without questions and one that is not installed all give an empty list,
  // not an error.
  if (!declared || !installedRecord(workspaceId, packId)) return [];
  const params = packPlaybooks(workspaceId, packId).flatMap(({ inputs }) => inputs ?? []);
  return declared.map((input) => {
    const answers = params.filter(({ name }) => name === input.inputName).map(answerOf);
    // A single blank among the carriers makes the input unanswered, and so does having no carrier.
    // Answers AAPL and null give null. If playbooks hold different answers, the first one found is
    // shown.
    return { ...input, value: answers.length === 0 || answers.includes(null) ? null : String(answers[0]) };
  });
}

/** What the pack that has brought a playbook asks the owner on its behalf. */
export const setupInputsOfPlaybook = (workspaceId: string, playbookId: string) =>
  SOLUTION_PACKS.filter(({ setupInputs }) => setupInputs?.length).flatMap(({ id: packId }) => {
    // A playbook that is not of this pack yields no inputs here, so the filter below drops the
    // pack's questions.
    const params = packPlaybooks(workspaceId, packId).find(({ id }) => id === playbookId)?.inputs ?? [];
    // The value is judged over the whole pack: an input filled in this playbook still reads null
    // while a sibling has it blank.
    return readPackSetupInputs(workspaceId, packId)
      .filter(({ inputName }) => params.some(({ name }) => name === inputName))
      .map((input) => ({ ...input, packId }));
  });

/** Answers the value as it is stored. */
export function savePackSetupInput(
  workspaceId: string,
  packId: string,
  inputName: string,
  raw: string,
): string {
  const input = getSolutionPack(packId)?.setupInputs?.find((declared) => declared.inputName === inputName);
  if (!input) throw new ServiceError('BAD_REQUEST', `This program doesn't ask for ${inputName}.`);
  if (!installedRecord(workspaceId, packId))
    throw new ServiceError('PRECONDITION_FAILED', 'Add this program first.');
  const answer = normalizeSetupAnswer(input, raw);
  if ('error' in answer) throw new ServiceError('BAD_REQUEST', answer.error);

  const takesIt = ({ name }: PlaybookParam) => name === inputName;
  const carriers = packPlaybooks(workspaceId, packId).filter(({ inputs }) => inputs?.some(takesIt));
  // The answer has nowhere else to live, so saving without a carrier would report success and keep
  // nothing.
  if (carriers.length === 0) {
    throw new ServiceError(
      'PRECONDITION_FAILED',
      `No workflow of this program takes "${input.label}" any more. Delete or rename its workflows, then add the program again.`,
    );
  }
  // One transaction, because a failure halfway would leave the playbooks of one pack with
  // different answers.
  getDb().transaction(() => {
    for (const { id, inputs } of carriers) {
      // The inputs are written as a complete list, so the ones that don't match must be passed
      // along unchanged.
      writePlaybook(id, {
        inputs: (inputs ?? []).map((param) => (takesIt(param) ? withAnswer(param, answer.value) : param)),
      });
    }
  });
  return answer.value;
}

/**
 * Refusals come back as data, and the caller turns them into a ServiceError. Free text is trimmed
 * before it is cut, so leading blanks don't use up the limit.
 */
function normalizeSetupAnswer(
  { format, label }: SetupInput,
  raw: string,
): { value: string } | { error: string } {
  if (format !== 'ticker_list') {
    const value = raw.trim().slice(0, MAX_ANSWER_CHARS);
    return value ? { value } : { error: `Add your ${label} first.` };
  }
  const { tickers, invalid, overflow } = parseTickerList(raw);
  const named = invalid.slice(0, MAX_NAMED_TOKENS).join(', ');
  if (tickers.length === 0) {
    return {
      error: named
        ? `None of those look like stock symbols: ${named}. Try symbols like AAPL or VOO.`
        : `Add at least one ${label.replace(/s$/, '')}, like AAPL or VOO.`,
    };
  }
  // One bad entry refuses the entire list, even beside good symbols, so that nothing typed is
  // dropped unnoticed.
  if (named) {
    return {
      error: `These don't look like stock symbols: ${named}. Remove them or use the symbol, like AAPL.`,
    };
  }
  // Too many symbols are refused rather than cut, which leaves the choice to the owner.
  if (overflow > 0) {
    return { error: `That's more than ${MAX_TICKERS}. Pick the ${MAX_TICKERS} you most want in the brief.` };
  }
  return { value: tickers.join(', ') };
}
