/*
 * Checks proposed buttons against the card, the room's tools and the catalog, and reports the
 * refused ones with the rule that they broke. Each candidate passes through a fixed chain that
 * stops at the first violation: form, label, grounding, repetition, then either the catalog or the
 * work it describes. Labels that pass are remembered, so of two equal ones the earlier wins. Only
 * after this are fixes moved to the front, the surplus cut, the primary button chosen and keys
 * given; that order decides which buttons survive.
 */
import { stemOf } from '#main/knowledge/index.ts';
import { CATALOG_ENTRIES, type CatalogEntry } from '#shared/rooms/index.ts';
import { slugify } from '#shared/slugify.ts';
import {
  addressAppearsIn,
  addressesIn,
  contentWords,
  DUPLICATE_HOUSEKEEPING,
  DUPLICATE_RULES,
  GENERIC_WORDS,
  LABEL_VERBS,
  LOOKUP_VERBS,
  normalizeLabel,
  RAW_ID,
  stemsOf,
  words,
} from './buttonWords.ts';
import {
  BUILTIN_TOOL_CLAIM,
  MAX_ACTIONS,
  MAX_LABEL_CHARS,
  type ActionCatalog,
  type CandidateAction,
  type DroppedAction,
  type KeptAction,
} from './generatedAction.ts';

/** The share of a look-up's subject that a question must name for the button to be its answer. */
const HOMEWORK_OVERLAP = 0.6;
/**
 * These go ahead of other buttons before the surplus is cut. `open_link` is not among them, so a
 * link competes like any ordinary action.
 */
const FIX_ENTRIES: ReadonlySet<string> = new Set<CatalogEntry>([
  'reconnect_source',
  'grant_web_access',
  'set_schedule',
]);

export interface FilterContext {
  existingButtons: readonly string[];
  roomTools: ReadonlySet<string>;
  cardText: string;
  openQuestions: readonly string[];
  catalog: ActionCatalog;
}

type Violation = [rule: string, detail: string];

/**
 * Searching the list, not an object, means that a name such as "constructor" finds nothing. The
 * match also narrows a free string to a known entry.
 */
const entryNamed = (name: string | undefined) => CATALOG_ENTRIES.find((entry) => entry === name);

/** The model has read a stranger's text: nothing that it proposes reaches the owner unchecked. */
export function filterGeneratedActions(
  candidates: readonly CandidateAction[],
  context: FilterContext,
): { kept: KeptAction[]; dropped: DroppedAction[] } {
  const cardWords = new Set(contentWords(context.cardText));
  // Normalized labels of accepted candidates only: one that was refused does not block a later
  // candidate with the same label.
  const taken = new Set<string>();
  const valid: CandidateAction[] = [];
  const dropped: DroppedAction[] = [];
  for (const given of candidates) {
    // Trimmed before the checks, so outer spaces neither count towards the length nor reach the
    // kept button.
    const candidate = { ...given, label: given.label.trim() };
    const violation = firstViolation(candidate, context, cardWords, taken);
    if (violation) {
      dropped.push({ label: candidate.label, rule: violation[0], detail: violation[1] });
    } else {
      valid.push(candidate);
      taken.add(normalizeLabel(candidate.label));
    }
  }

  const isFix = ({ catalog }: CandidateAction) => FIX_ENTRIES.has(catalog?.entry ?? '');
  // Both filters keep the given order, so within fixes and within the rest the model's own order
  // decides.
  const ordered = [...valid.filter(isFix), ...valid.filter((action) => !isFix(action))];
  // `splice` shortens `ordered` and hands back what it removed: with four valid actions and a
  // limit of three, the fourth is reported here and no longer in the list.
  for (const { label } of ordered.splice(MAX_ACTIONS))
    dropped.push({ label, rule: 'too_many', detail: `Only ${MAX_ACTIONS} buttons per card` });

  // Chosen after the cut, so a primary that fell out does not leave its mark behind. If none of
  // the remaining actions claims it, no button is primary.
  const main = ordered.find(({ primary }) => primary);
  const keys = new Set<string>();
  const kept = ordered.map((action): KeptAction => {
    const { catalog, ...rest } = action;
    const entry = entryNamed(catalog?.entry);
    return {
      ...rest,
      key: slugKey(action.label, keys),
      primary: action === main,
      ...(catalog && entry && { catalog: { entry, target: catalog.target } }),
    };
  });
  return { kept, dropped };
}

/**
 * Labels that differ can still share a slug, so a number is added: the second "x" becomes "x-2",
 * the third "x-3".
 */
function slugKey(label: string, taken: Set<string>): string {
  const slug = slugify(label, 'action');
  let key = slug;
  for (let n = 2; taken.has(key); n++) key = `${slug}-${n}`;
  taken.add(key);
  return key;
}

function firstViolation(
  action: CandidateAction,
  context: FilterContext,
  cardWords: ReadonlySet<string>,
  taken: ReadonlySet<string>,
): Violation | undefined {
  const { label, objective, grounding, catalog } = action;
  // A catalog action may come without an objective, other work may not.
  if (!label || (!catalog && !objective.trim())) return ['malformed', 'Missing label or objective'];
  const ofLabel = labelViolation(label, context);
  if (ofLabel) return ofLabel;
  // One content word shared with the card is enough; a grounding without content words fails.
  if (!contentWords(grounding).some((word) => cardWords.has(word)))
    return ['ungrounded', 'Grounding quotes nothing from the card or source'];
  if (taken.has(normalizeLabel(label))) return ['duplicate_label', 'Same label as another action'];
  // From here the paths part: addresses and tools are checked only for work that the room itself
  // would do.
  if (!catalog) return workViolation(action, context);

  const entry = entryNamed(catalog.entry);
  if (!entry) return ['catalog_invalid', `Unknown catalog entry: ${catalog.entry}`];
  // The target must equal an offered one exactly. An entry that this card does not offer has no
  // list and is refused too.
  return context.catalog[entry]?.some(({ target }) => target === catalog.target)
    ? undefined
    : ['catalog_invalid', `Not available on this card: ${entry} ${catalog.target}`];
}

function labelViolation(
  label: string,
  { existingButtons, openQuestions }: FilterContext,
): Violation | undefined {
  if (label.length > MAX_LABEL_CHARS)
    return ['label_length', `${label.length} characters (limit ${MAX_LABEL_CHARS})`];
  // Lets "Re-send the lease" be judged by the verb "send".
  const labelWords = words(label.replace(/^re-/i, ''));
  // `every` is true for an empty list, so a label without any words, such as "?!", is refused here
  // as well.
  if (labelWords.every((word) => GENERIC_WORDS.has(word))) return ['generic_label', 'Every word is generic'];
  // Both halves of a rule must match: "Send the reply" is refused beside "Send email", but this
  // rule would let it pass on a card without such a button.
  const repeated = DUPLICATE_RULES.find(
    (rule) => rule.label.test(label) && existingButtons.some((button) => rule.button.test(button.trim())),
  );
  if (repeated) return ['duplicates_existing_button', `Already on the card: ${repeated.name}`];
  const [verb = ''] = labelWords;
  if (!LABEL_VERBS.has(verb)) return ['label_not_verb', `Starts with "${verb}"`];
  const [id] = RAW_ID.exec(label) ?? [];
  if (id) return ['label_has_id', `Shows an internal id: ${id}`];
  if (DUPLICATE_HOUSEKEEPING.test(label))
    return ['room_homework', "Merging duplicate cards is the room's own work"];
  const question = answeredQuestion(labelWords, openQuestions);
  return question === undefined
    ? undefined
    : ['room_homework', `Only answers the card's own question: ${question.slice(0, 80)}`];
}

/** The open question that the button would only look up. */
function answeredQuestion(
  [verb = '', ...rest]: string[],
  openQuestions: readonly string[],
): string | undefined {
  // The verb is set aside and words under four letters are dropped, so that little words do not
  // weigh in the share below.
  const subject = contentWords(rest.join(' '))
    .filter((word) => word.length >= 4)
    .map(stemOf);
  // An empty subject must leave here, since its length is the divisor below.
  if (!LOOKUP_VERBS.has(verb) || subject.length === 0) return undefined;
  return openQuestions.find((question) => {
    const asked = stemsOf(question);
    // With three stems of which the question has two, the share is 0.67 and the button counts as
    // homework; with one of two it is 0.5 and does not.
    return subject.filter((stem) => asked.has(stem)).length / subject.length >= HOMEWORK_OVERLAP;
  });
}

function workViolation(
  { objective, expectedTools }: CandidateAction,
  { cardText, roomTools }: FilterContext,
): Violation | undefined {
  // Known addresses come from the card's text alone, so naming one in the objective does not make
  // it known.
  const known = addressesIn(cardText);
  const stranger = addressesIn(objective).find((address) => !addressAppearsIn(address, known));
  if (stranger)
    return ['unknown_address', `Objective names a ${stranger.kind} not on the card: ${stranger.value}`];
  // Blank names are removed first, so a list of mere spaces counts as no tools.
  const tools = expectedTools.map((tool) => tool.trim()).filter(Boolean);
  if (tools.length === 0) return ['no_tools', 'Lists no tools'];
  const missing = tools.filter((tool) => tool !== BUILTIN_TOOL_CLAIM && !roomTools.has(tool));
  return missing.length > 0
    ? ['tool_not_in_room', `This room cannot call: ${missing.join(', ')}`]
    : undefined;
}
