/*
 * Decides which inputs of a playbook can be fixed as constants and which need a question to the
 * owner. It first picks the inputs, from the draft or else from the edited playbook plus the
 * requirements. For an unattended trigger, each required input is then sorted by the words in its
 * name and matched with addresses, places and job titles found in the goal text. One clear match
 * is bound, and anything else becomes an open question. With any other trigger the inputs pass
 * through unchanged and nothing is asked.
 */
import { wordsOf } from '#main/connections/index.ts';
import { isEmailAddress } from '#shared/emailAddresses.ts';
import { isUsableValue, type PlaybookParam } from '#shared/schemas/playbookParam.ts';
import type { OpenParamQuestion } from '#shared/schemas/promoteReadiness.ts';
import { compilerRequirementsOf } from '#shared/schemas/requirementMapping.ts';
import type { SessionRequirements } from '#shared/schemas/sessionRequirements.ts';
import { isUnattendedTrigger, type TriggerConfig } from '#shared/schemas/triggerConfig.ts';

// Each is matched against the whole words of a parameter's name: `capacity` is no city.
const TIME_VARYING = /\b(date|day|today|week|month|quarter|year|time|since|until|period|deadline)s?\b/;
/**
 * Words that point to sending something. A wrong guess here would reach somebody, so only a plain
 * addressee may be filled from the text.
 */
const CONSEQUENTIAL = /\b(e?mail|recipient|to|cc|bcc|send|sender|channel|phone|webhook|notify|payee)s?\b/;
const ADDRESSEE = /\b(e?mail|recipient|to|send)s?\b/;
/** Beside a word of an addressee, these say that something else is meant: `channel_to_notify`, `email_subject`. */
const OTHER_THAN_ADDRESSEE = /\b(channel|phone|webhook|url|subject|body|text|name|from|sender|folder)s?\b/;
const ADDRESSEE_FILLER = /^(e?mail|recipient|to|send|address|addresses|report|summary|notify)s?$/;
const PLACE = /\b(location|city|cities|market|region|area|where)s?\b/;
const JOB = /\b(title|role|position|job)s?\b/;

const ADDRESS = /[\w.%+'-]+@[\w-]+(?:\.[\w-]+)+/g;
/**
 * One or more capitalised words, with an optional two-letter suffix, so that `Austin, TX` stays
 * one name and is not split at its comma.
 */
const NAME = String.raw`\p{Lu}[\p{L}'-]+(?: \p{Lu}[\p{L}'-]+)*(?:, \p{Lu}{2}\b)?`;
/**
 * The preposition must be in lower case. `in Austin, TX and Dallas` captures the whole list, which
 * `statedIn` then splits into `Austin, TX` and `Dallas`.
 */
const PLACES = new RegExp(String.raw`\b(?:in|near|around) (${NAME}(?:(?:,? (?:and|or)|,) ${NAME})*)`, 'gu');
/**
 * Capitalised words that also follow `in` without being places, as in `in March` or `in Slack`.
 */
const NO_PLACE =
  /^(January|February|March|April|May|June|July|August|September|October|November|December|Slack|Gmail|Google|Outlook|Excel|Word|QuickBooks|Notion|Markdown|PDF|CSV|English|Tavrin)\b/;
/**
 * The plural ending stays outside the match: `senior software engineers` gives `senior software
 * engineer`.
 */
const JOB_TITLE =
  /\b(?:(?:senior|junior|lead|staff|principal|chief|software|data|product|project|program|account|sales|marketing|operations|office|financial|backend|frontend|mechanical|electrical|civil|graphic) )*(?:engineer|developer|manager|designer|analyst|director|scientist|accountant|bookkeeper|nurse|technician|recruiter|architect|consultant)(?=s?\b)/gi;

type Reason = OpenParamQuestion['reason'];

type Binding =
  | { name: string; resolution: 'bound'; value: string | number | boolean; origin: 'stated' | 'answered' }
  | ({ resolution: 'ask' | 'wire_or_ask' } & OpenParamQuestion);

function questionFor(label: string, reason: Reason): string {
  switch (reason) {
    case 'ambiguous':
      return `You mentioned more than one option for ${label} — which should this use every run?`;
    case 'consequential':
      return `What should ${label} be? This one gets used to send something, so it is not guessed.`;
    case 'time_varying':
      return `${label} changes each run. Should it be computed at run time, or fixed?`;
    case 'not_found':
      return `What should ${label} be? It is needed every run and there is no one to ask when it runs.`;
  }
}

/**
 * Compares without regard to case. The first occurrence sets the position and the last one the
 * spelling.
 */
const distinct = (texts: readonly string[]): string[] => [
  ...new Map(texts.map((text) => [text.toLowerCase(), text])).values(),
];

/**
 * The address pattern allows apostrophes, so an address in single quotes would keep the opening
 * one; it is removed before the check.
 */
const statedIn = (text: string) => ({
  addresses: distinct((text.match(ADDRESS) ?? []).map((found) => found.replace(/^'/, ''))).filter(
    isEmailAddress,
  ),
  places: distinct(
    [...text.matchAll(PLACES)].flatMap(([, list = '']) => list.match(new RegExp(NAME, 'gu')) ?? []),
  ).filter((place) => !NO_PLACE.test(place)),
  titles: distinct(text.match(JOB_TITLE) ?? []),
});

const nameOf = ({ name, id }: PlaybookParam): string => name || id;

/** "to" and "send" alone make no address of `items_to_send`. */
const isAddressee = (words: string): boolean =>
  ADDRESSEE.test(words) &&
  !OTHER_THAN_ADDRESSEE.test(words) &&
  (/\b(e?mail|recipient)s?\b/.test(words) || words.split(' ').every((word) => ADDRESSEE_FILLER.test(word)));

/**
 * The order of the tests matters. A usable default wins over all of them, and `send_date` counts
 * as varying with time before `send` can make it consequential.
 */
function bind(param: PlaybookParam, { addresses, places, titles }: ReturnType<typeof statedIn>): Binding {
  const name = nameOf(param);
  const { defaultValue: value } = param;
  if (isUsableValue(value)) return { name, resolution: 'bound', value, origin: 'stated' };
  // To `\b` an underscore is part of a word, so `email` in `recipient_email` would not be found
  // without the spaces.
  const words = wordsOf(name).toLowerCase().replaceAll('_', ' ');
  const open = (reason: Reason, resolution: 'ask' | 'wire_or_ask' = 'ask'): Binding => ({
    name,
    resolution,
    reason,
    question: questionFor(param.label || name, reason),
  });
  // One candidate is bound, two or more are ambiguous, and none, or an empty text, gives the other
  // reason.
  const theOnly = ([value, second]: readonly string[], otherwise: Reason): Binding => {
    if (second !== undefined) return open('ambiguous');
    return value ? { name, resolution: 'bound', value, origin: 'stated' } : open(otherwise);
  };
  if (TIME_VARYING.test(words)) return open('time_varying', 'wire_or_ask');
  // A name such as `slack_channel` is no addressee. It gets an empty list and is always asked for,
  // whatever the goal says.
  if (CONSEQUENTIAL.test(words)) return theOnly(isAddressee(words) ? addresses : [], 'consequential');
  if (PLACE.test(words)) return theOnly(places, 'not_found');
  // Several titles are joined into one value, so `engineer, designer` is bound and not ambiguous,
  // unlike two places.
  if (JOB.test(words)) return theOnly([titles.join(', ')], 'not_found');
  return open('not_found', 'wire_or_ask');
}

interface Answer {
  name: string;
  value: string;
}

/**
 * Constants and optional inputs are neither bound nor asked for. The owner's answer comes before
 * `bind`, and so before a default as well.
 */
function bindPlaybookParams(params: readonly PlaybookParam[], goalText: string, answered?: Answer) {
  const stated = statedIn(goalText);
  return params
    .filter((param) => nameOf(param) && param.kind !== 'constant' && param.required)
    .map((param): Binding =>
      nameOf(param) === answered?.name
        ? { ...answered, resolution: 'bound', origin: 'answered' }
        : bind(param, stated),
    );
}

function applyBindings(params: readonly PlaybookParam[], bindings: readonly Binding[]): PlaybookParam[] {
  return params.map((param) => {
    const binding = bindings.find(({ name }) => name === nameOf(param));
    if (binding?.resolution !== 'bound') return param;
    // The default goes, as the constant's `value` takes its place. Being a constant, the input is
    // passed over when the playbook is edited later.
    const { defaultValue: _replaced, ...rest } = param;
    return { ...rest, kind: 'constant', value: binding.value, origin: binding.origin };
  });
}

const paramsOf = (requirements: SessionRequirements | undefined): PlaybookParam[] =>
  (requirements ? compilerRequirementsOf(requirements).inputs : []).map(
    ({ sampleValue: _onlyForTests, ...input }) => ({ ...input, kind: 'prompt' }),
  );

/** Nobody answers a question of a scheduled run, so what the owner has said becomes a constant. */
export function resolvePromotedParams(draft: {
  draftInputs?: readonly PlaybookParam[] | undefined;
  /** Of the playbook that is edited. */
  keptInputs?: readonly PlaybookParam[] | null | undefined;
  requirements?: SessionRequirements | undefined;
  trigger: TriggerConfig | null | undefined;
  goalText: string;
  contextText?: readonly (string | undefined)[];
  /** What the owner has settled elsewhere. */
  answered?: Answer | undefined;
}) {
  const { draftInputs, requirements, trigger, contextText = [] } = draft;
  const kept = draft.keptInputs ?? [];
  const added = paramsOf(requirements).filter(({ name }) => !kept.some((param) => param.name === name));
  // Inputs in the draft replace the others altogether, even as an empty list. Otherwise a kept
  // input wins over a required one of the same name.
  const params = draftInputs ?? [...kept, ...added];
  // The context is searched like the goal. An address found in both counts once, but two different
  // ones make an addressee ambiguous.
  const goalText = [draft.goalText, ...contextText].filter(Boolean).join(' ');
  const bindings = isUnattendedTrigger(trigger) ? bindPlaybookParams(params, goalText, draft.answered) : [];
  return {
    params: applyBindings(params, bindings),
    openQuestions: bindings.flatMap((binding): OpenParamQuestion[] =>
      binding.resolution === 'bound'
        ? []
        : [{ name: binding.name, question: binding.question, reason: binding.reason }],
    ),
    boundSettings: bindings.flatMap((binding) =>
      binding.resolution === 'bound'
        ? { name: binding.name, value: binding.value, origin: binding.origin }
        : [],
    ),
  };
}
