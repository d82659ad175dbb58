/*
 * Judges by fixed rules whether a tool's output fits the step that asked for it. One validator is
 * selected, from what the tool is known to answer with, then from the operation's type, then from
 * the shape of the output. The words of the goal, the operation and the requirements become
 * expected signals, which the search, records and fetch validators look for in queries or results.
 * A finding passes, asks for review or fails, and anything short of a pass also yields a
 * diagnostic. Nothing is stored between calls.
 */
import { bareMcpToolName, parseConnectionId } from '#main/connections/index.ts';
import { isEmptyValue } from '#shared/isEmptyValue.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { SemanticDiagnostic } from '#shared/schemas/stepTest.ts';
import { toolFacts, type ToolFacts } from '#shared/tools/index.ts';
import type { Args } from './inputs.ts';
import { isTruncated } from './outputs.ts';
import {
  extractHits,
  extractRecords,
  normalizeToolOutput,
  saysItFailed,
  summarizeOutput,
  textOf,
} from './readOutput.ts';

// Whether an output looks like what its step was meant to produce, without asking a model.

const words = (text: string) => text.trim().split(/\s+/);

/** Tools of connections that answer as the built-in search does, or with the draft that they have made. */
const CONNECTION_ANSWERS: ReadonlyMap<string, ToolFacts['answersWith']> = new Map([
  ['tavily_search', 'hits'],
  ['brave_web_search', 'hits'],
  ['create_attachable', 'data'],
]);
/** A service that is asked for a draft answers with the draft or with its id. */
const DECISION_FIELDS = words('decision verdict status result summary draft body text content id');
/**
 * Operation types whose output must hold a decision. They are consulted only when the tool itself
 * doesn't settle which validator applies.
 */
const JUDGMENT_OPERATIONS = words(
  'verify ask_approval aggregate rank_records normalize_records draft_artifact draft_message',
);
/**
 * Compared with the whole query in lower case: "Search Query" is refused, while "search bids" is
 * not.
 */
const GENERIC_QUERY_PHRASES = new Set([
  'search',
  'query',
  'test',
  'example',
  'sample',
  'results',
  'search query',
]);
/**
 * The order counts, because the first argument that holds a string is taken as the query, even if
 * that string is empty.
 */
const QUERY_ARGUMENTS = words('query q search keywords keyword searchTerm');
/**
 * Left out of goals and queries alike. If "find" or "the" stayed in, almost any query would share
 * a word with the goal and the comparison would prove nothing.
 */
const STOPWORDS = new Set(
  words(`a an and any are as at be by each every for from in into is it me my of on or our that the their
  them then these this to we with all find get list search fetch look up`),
);

/**
 * Without an operation and requirements, the signals come from the step's goal alone.
 */
export interface ValidatorInput {
  physicalStep: Pick<PhysicalStep, 'id' | 'goal' | 'toolName'>;
  resolvedToolArgs?: Args | undefined;
  toolOutput: unknown;
  operation?:
    | { type: string; goal?: string | undefined; title?: string | undefined; entityType?: string | undefined }
    | undefined;
  requirements?: { entity?: { type: string; pluralLabel?: string }; constraints?: string[] } | undefined;
}

/**
 * How much a pass vouches for. 'full' means that the content was compared with the signals or had
 * none to meet, 'partial' that the output has an acceptable form, and 'none' that only reported
 * errors were looked for.
 */
type Coverage = 'full' | 'partial' | 'none';
type Finding =
  | { severity: 'pass'; coverage: Coverage }
  | { severity: 'needs_review' | 'fail'; code: string; message: string };

interface Validator {
  name: string;
  /** Its findings name the expected signals. */
  readsSignals?: true;
  validate(input: ValidatorInput, signals: readonly string[]): Finding;
}

const pass = (coverage: Coverage): Finding => ({ severity: 'pass', coverage });
const review = (code: string, message: string): Finding => ({ severity: 'needs_review', code, message });
const fail = (code: string, message: string): Finding => ({ severity: 'fail', code, message });

/**
 * Splits at camel case and at anything that isn't a letter or digit, then lowers the case:
 * "recipientEmail" and "recipient_email" both give "recipient" and "email". Text without letters
 * or digits gives an empty list.
 */
const partsOf = (text: string): string[] =>
  text
    .replace(/(\p{Ll})(\p{Lu})/gu, '$1 $2')
    .toLowerCase()
    .match(/[\p{L}\p{N}]+/gu) ?? [];

/** Without a plural's "s", so that a query for "bids" names the entity "bid". */
const tokenize = (text = ''): string[] =>
  partsOf(text)
    .filter((word) => word.length > 1 && !STOPWORDS.has(word))
    .map((word) => word.replace(/(?<=..[^sui])s$/, ''));

/**
 * Turns the texts into distinct words, the goal's first. The goal "Find new bids" with the entity
 * "bid" gives "new" and "bid": "find" is a stopword and "bids" loses its "s". A word like "status"
 * keeps its ending, because the plural rule spares "us", "is" and "ss".
 */
function deriveExpectedSignals({ physicalStep, operation, requirements }: ValidatorInput): string[] {
  const { entity, constraints = [] } = requirements ?? {};
  const ofOperation = [operation?.goal, operation?.title, operation?.entityType];
  const texts = [physicalStep.goal, ...ofOperation, entity?.type, entity?.pluralLabel, ...constraints];
  return [...new Set(texts.flatMap((text) => tokenize(text)))];
}

/**
 * Takes the last word as the one that names the thing: "open_bids" becomes "bid". The operation's
 * entity goes before that of the requirements.
 */
const entityTokenOf = ({ operation, requirements }: ValidatorInput): string | undefined =>
  tokenize(operation?.entityType ?? requirements?.entity?.type).at(-1);

/**
 * Looks for substrings, so the signal "bid" is found in "Bids". An empty signal list gives false,
 * which is why callers test for signals first or treat that case apart.
 */
function mentions(text: string, signals: readonly string[]): boolean {
  const lower = text.toLowerCase();
  return signals.some((signal) => lower.includes(signal));
}

/**
 * Gives a finding only if the normalized output is marked as an error, and undefined otherwise, so
 * callers can carry on with their own checks.
 */
function reportedError(output: unknown, code: string, lead: string): Finding | undefined {
  const { isError, errorText = 'tool reported an error' } = normalizeToolOutput(output);
  return isError ? fail(code, `${lead}${errorText.slice(0, 120)}`) : undefined;
}

/**
 * Expects a trimmed query, since one of blanks alone would otherwise count as filled.
 */
function faultOfQuery(kind: 'Search' | 'Records', query: string): Finding | undefined {
  if (!query) return fail('empty_or_generic_query', `${kind} query is empty.`);
  if (!GENERIC_QUERY_PHRASES.has(query.toLowerCase())) return undefined;
  return fail(
    'empty_or_generic_query',
    `${kind} query "${query}" is too generic to constrain the step's goal.`,
  );
}

/**
 * Off-topic results ask for a review and don't fail: the tool did answer, and relevant results may
 * use other words.
 */
const offTopic = (lead: string, entity: string | undefined): Finding =>
  entity
    ? review('result_entity_mismatch', `${lead} but none mention "${entity}".`)
    : review('low_relevance_results', `${lead} but none mention any expected signal.`);

/**
 * Checks the query before the results, so a bad query is reported as such and not as poor hits. A
 * missing query counts as empty here, unlike in the records validator.
 */
const searchValidator: Validator = {
  name: 'search',
  readsSignals: true,
  validate(input, signals) {
    const { toolOutput, operation, requirements } = input;
    const query = textOf(input.resolvedToolArgs?.query)?.trim() ?? '';
    const fault = faultOfQuery('Search', query);
    if (fault) return fault;
    const lead = `Search query "${query}"`;
    const tokens = tokenize(query);
    // A query such as "find all" isn't empty, yet no token is left of it to compare.
    if (tokens.length === 0) return fail('empty_or_generic_query', `${lead} contains only stopwords.`);
    const entity = entityTokenOf(input);
    // Here a signal must equal a whole token of the query, which is stricter than the substring
    // search used on results. With the signal "bid", the query "bids in Ohio" passes because its
    // tokens are "bid" and "ohio".
    if (signals.length > 0 && !signals.some((signal) => tokens.includes(signal))) {
      const what = requirements?.entity?.pluralLabel ?? operation?.entityType ?? entity;
      return entity
        ? fail(
            'missing_required_constraint',
            `${lead} omits the required constraint "${entity}". The step expects results about ${what}.`,
          )
        : fail(
            'search_query_misaligned',
            `${lead} does not mention any expected signals (${signals.slice(0, 6).join(', ')}).`,
          );
    }

    const hits = extractHits(toolOutput);
    // Hits outweigh an error flag: the error is read only when the list is missing or empty.
    const error = !hits?.length && reportedError(toolOutput, 'search_returned_error', 'Search failed: ');
    if (error) return error;
    // The output has no list of hits, so its text is searched instead. With no text or no signals
    // there is nothing to compare, hence a partial pass.
    if (!hits) {
      const { text } = normalizeToolOutput(toolOutput);
      if (!text || signals.length === 0) return pass('partial');
      return mentions(text, signals)
        ? pass('full')
        : review('result_entity_mismatch', 'Search output does not mention any expected signal.');
    }
    if (signals.length === 0) return pass('full');
    // No hits may be the truth about the source, so a person is asked to look and the step doesn't
    // fail.
    if (hits.length === 0) {
      const message = 'Search returned no results for a query that should have matched the step.';
      return review('low_relevance_results', message);
    }
    // One hit that mentions one signal is enough for the whole list.
    const isOnTopic = hits.some((hit) => mentions(Object.values(hit).join(' '), signals));
    return isOnTopic ? pass('full') : offTopic(`Search returned ${hits.length} hits`, entity);
  },
};

const recordsValidator: Validator = {
  name: 'records',
  readsSignals: true,
  validate(input, signals) {
    const { toolOutput, resolvedToolArgs = {}, operation, physicalStep } = input;
    const entity = entityTokenOf(input);
    // A lookup may do without a query. If none of these arguments holds a string, the query checks
    // are skipped and only the output is judged.
    const given = QUERY_ARGUMENTS.map((name) => resolvedToolArgs[name]).find((v) => typeof v === 'string');
    const query = given?.trim();
    // A filter such as "is:unread" has no reason to name what it looks for.
    if (query !== undefined && !/\w[:=]\S/.test(query)) {
      const fault = faultOfQuery('Records', query);
      if (fault) return fault;
      const tokens = tokenize(query);
      // Needs an entity to hold the query to. Without one, a query that shares no word with the
      // signals is let through, where the search validator would fail it.
      if (entity && tokens.length > 0 && !signals.some((signal) => tokens.includes(signal))) {
        const message = `Records query "${query}" omits the required constraint "${entity}".`;
        return fail('missing_required_constraint', message);
      }
    }

    const { records, textBlob = '' } = extractRecords(toolOutput) ?? {};
    const error =
      !records?.length && reportedError(toolOutput, 'records_returned_error', 'Records lookup failed: ');
    if (error) return error;
    if (!records) {
      const { text } = normalizeToolOutput(toolOutput);
      return text && signals.length > 0 && !mentions(text, signals)
        ? review('result_entity_mismatch', 'Records output does not mention any expected signal.')
        : pass('partial');
    }
    if (records.length === 0) {
      // This filter drops what was seen before, so an empty list is an ordinary answer and needs
      // no review.
      if ([operation?.type, physicalStep.toolName].includes('filter_unseen')) return pass('partial');
      return review(
        'zero_records_first_run',
        'Records query returned 0 results. If the source genuinely has none, confirm; otherwise try a different approach.',
      );
    }
    const isOnTopic = signals.length === 0 || mentions(textBlob, signals);
    return isOnTopic ? pass('full') : offTopic(`Records returned ${records.length} item(s)`, entity);
  },
};

/**
 * Runs from the coarsest fault to the finest: no body, a reported error, an empty body, then a
 * text without any signal. A pass is 'partial' at best, even when a signal was found.
 */
const fetchValidator: Validator = {
  name: 'fetch',
  readsSignals: true,
  validate({ toolOutput }, signals) {
    const code = 'fetch_returned_nothing';
    if (toolOutput === undefined || toolOutput === null) return fail(code, 'Fetch returned no body.');
    const error = reportedError(toolOutput, code, 'Fetch failed: ');
    if (error) return error;
    const { text, hasContent } = normalizeToolOutput(toolOutput);
    if (!hasContent) return fail(code, 'Fetch returned an empty body.');
    return text && signals.length > 0 && !mentions(text, signals)
      ? review('fetch_entity_mismatch', 'Fetched document does not mention any expected signal.')
      : pass('partial');
  },
};

const sendValidator: Validator = {
  name: 'send',
  validate({ resolvedToolArgs: args = {}, toolOutput: output }) {
    const code = 'send_returned_error';
    // Finds recipient arguments by whole parts of their names: "toAddress" and "channel_id" count,
    // "total" and "customer" don't.
    const recipients = Object.keys(args).filter((name) =>
      partsOf(name).some((part) => /^(?:to|recipients?|channels?)$/.test(part)),
    );
    // One filled field is enough, and "email" or "address" may be that field. When no argument is
    // named like a recipient, the check is left out, as the tool may have its target elsewhere.
    if (
      recipients.length > 0 &&
      [...recipients, 'email', 'address'].every((name) => isEmptyValue(args[name]))
    ) {
      return fail(code, 'Send tool dispatched with empty recipient.');
    }
    if (!isRecord(output)) return pass('none');
    const failure = saysItFailed(output) && (textOf(output.message) ?? 'Send tool reported failure.');
    const error = textOf(output.error) ?? failure;
    // The output's own error text comes first, and it fails the step even when the output doesn't
    // otherwise say that it failed.
    return error ? fail(code, error.slice(0, 160)) : pass('none');
  },
};

const codeValidator: Validator = {
  name: 'code',
  validate({ toolOutput: output }) {
    if (!isRecord(output)) return pass('partial');
    const { exitCode } = output;
    // An error text is enough to fail. If the output says that it failed, this text is kept, and
    // stderr or a fixed sentence fills in when it is missing.
    let error = textOf(output.error);
    if (saysItFailed(output)) error ??= textOf(output.stderr) ?? 'Code execution reported failure.';
    else if (typeof exitCode === 'number' && exitCode !== 0) {
      // Replaces an error text found above: exitCode 2 gives "Code execution exited with code 2."
      error = `Code execution exited with code ${exitCode}.`;
    }
    return error ? fail('code_execution_error', error.slice(0, 200)) : pass('partial');
  },
};

const judgmentValidator: Validator = {
  name: 'judgment',
  validate({ toolOutput: output }) {
    const code = 'judgment_missing_decision';
    if (typeof output !== 'object' || !output)
      return fail(code, 'Judgment tool returned no decision payload.');
    // One field with text will do, and what it says isn't weighed: a verdict of "rejected" passes
    // just as "approved" does.
    if (isRecord(output) && DECISION_FIELDS.some((field) => textOf(output[field]))) return pass('partial');
    const expected = DECISION_FIELDS.join(', ');
    return fail(
      code,
      `Judgment tool output is missing a decision/verdict field (expected one of: ${expected}).`,
    );
  },
};

const fallbackValidator: Validator = {
  name: 'fallback',
  validate: ({ toolOutput }) =>
    isRecord(toolOutput) && saysItFailed(toolOutput)
      ? (reportedError(toolOutput, 'tool_returned_error', 'Step failed: ') ?? pass('none'))
      : pass('none'),
};

/**
 * The order decides. The tool's own facts outrank the operation's type, which outranks the look of
 * the output, since a plan may use a search tool for an operation of another type.
 */
function selectValidator({
  physicalStep,
  operation,
  toolOutput,
  resolvedToolArgs,
}: ValidatorInput): Validator {
  const { toolName = '' } = physicalStep;
  const connectionId = parseConnectionId(toolName);
  // A connection's tool carries a prefix, which must go before the name can match the tables
  // below.
  const tool = connectionId ? bareMcpToolName(toolName, connectionId) : toolName;
  const type = operation?.type ?? '';
  // What is left of a cut output says nothing of its shape.
  if (isTruncated(toolOutput)) return fallbackValidator;
  const answersWith = toolFacts(tool)?.answersWith ?? CONNECTION_ANSWERS.get(tool);
  if (answersWith === 'hits') return searchValidator;
  if (answersWith === 'code_result') return codeValidator;
  if (answersWith === 'decision') return judgmentValidator;
  // Data is no decision, whichever operation it serves.
  if (answersWith === 'data') return fallbackValidator;
  if (type === 'search_records') return recordsValidator;
  if (type === 'fetch_records') return fetchValidator;
  if (type === 'send_message') return sendValidator;
  if (JUDGMENT_OPERATIONS.includes(type)) return judgmentValidator;
  // A tool that lists `results` without being asked a query has not been given an empty one.
  if (extractHits(toolOutput) && resolvedToolArgs?.query !== undefined) return searchValidator;
  // The last resort: an output in which records can be found is judged as records, and any other
  // only for a failure that it reports itself.
  return extractRecords(toolOutput) ? recordsValidator : fallbackValidator;
}

/**
 * ok is false only for 'fail', so a finding that needs review still counts as ok. The diagnostic
 * is there for both of these and absent on a pass.
 */
export interface ValidationAnswer {
  ok: boolean;
  severity: Finding['severity'];
  validator: Finding & { name: string };
  diagnostic?: SemanticDiagnostic;
}

export function validateRehearsalResult(input: ValidatorInput): ValidationAnswer {
  const selected = selectValidator(input);
  const signals = deriveExpectedSignals(input);
  const finding = selected.validate(input, signals);
  const { severity } = finding;
  const answer = { ok: severity !== 'fail', severity, validator: { name: selected.name, ...finding } };
  if (finding.severity === 'pass') return answer;
  // The expected signals are included only for validators that use them, so a send or code finding
  // doesn't list words that played no part in it. The arguments go in as received; testStep.ts
  // puts its shown form in their place and redacts the whole.
  const diagnostic = {
    ...finding,
    stepId: input.physicalStep.id,
    toolName: input.physicalStep.toolName,
    toolArgs: input.resolvedToolArgs,
    expectedSignals: selected.readsSignals && signals,
    observedResultSummary: summarizeOutput(input.toolOutput),
    validatorName: selected.name,
  };
  return { ...answer, diagnostic };
}
