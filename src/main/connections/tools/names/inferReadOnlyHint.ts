import { toSnakeCase } from '#shared/toolNames.ts';

const wordSet = (words: string): ReadonlySet<string> => new Set(words.split(' '));

/** As the first word. */
const READ_ONLY_PREFIXES = wordSet(
  'get list search find read fetch query lookup view show describe count browse retrieve',
);

/** As the last word. Not "list" or "view", which things are called: `share_list`. */
const READ_ONLY_VERBS = wordSet('get search find read fetch lookup retrieve describe');

/** Only words that are hardly ever nouns: `get_order` and `list_posts` change nothing. */
const MUTATION_VERBS = wordSet(
  'add append approve assign cancel clear complete confirm create disable edit enable execute insert install mark ' +
    'modify move pay put reject rename replace reset restore save set submit subscribe unsubscribe update upload ' +
    'upsert write',
);

/** Behind a word of reading these are the things that are read. Elsewhere they are what the tool does. */
const SENDING_NOUNS = wordSet('post reply forward invite share email mail message announce sms dm');
const ACTING_NOUNS = wordSet(
  'archive ban book buy charge close deploy deliver discard dispatch kill merge overwrite patch purchase push ' +
    'refund release sell shred transfer transmit trash void wire withdraw',
);

/** Never what is read, so they say what the tool does even behind a word of reading: `search_replace`. */
const PLAIN_VERBS = wordSet(
  'append ban create disable enable modify overwrite rename replace suspend upsert write',
);

/**
 * The word with which every tool of a server begins, as in `slack_get_users`: it names the service, unless it says
 * what the tools do.
 */
export function serviceNameIn(toolNames: readonly string[]): string {
  const [first = '', ...others] = new Set(toolNames.map((name) => toSnakeCase(name).split('_')[0] ?? ''));
  const isVerb = READ_ONLY_PREFIXES.has(first) || actBehind(first, true) !== undefined || namesAct(first);
  return toolNames.length > 1 && others.length === 0 && !isVerb ? first : '';
}

/** What a tool is called among those of its server. */
export const withoutService = (toolName: string, service: string): string =>
  service
    ? toolName
        .replace(/^[^a-z\d]+/i, '')
        .slice(service.length)
        .replace(/^[^a-z\d]+/i, '') || toolName
    : toolName;

/** What may follow a noun such as "charge" in the name of a read. Anything else may be its object: `lookup_charge_card`. */
const FACETS = wordSet(
  'body by content count for from history id in info link list metadata of on status summary template text thread url with',
);

/** Also where words run together (`sendinvoice`, `bulkdelete`), but not in `sender`, `published` or `sendgrid`. */
const SENDS =
  /^(?:re)?(?:send|publish)(?!e[dr]|ing|able|grid)|(?:send|publish)$|^(?:notify|broadcast|tweet)$/;
const DESTROYS =
  /^(?:delete|remove|destroy|purge|erase|wipe)(?!e?[dr]s?$)|(?:delete|remove|destroy|purge)$|^(?:drop|truncate|uninstall|terminate|revoke|rm|del|unlink|flush)$/;

const CONJUNCTIONS = /_(?:(?:and|n|or|then|also|plus)_)+/;

/** Words that run together where no change of case parts them rightly: `SENDinvoice`, `findandemail`. */
const CAPITAL_VERB = /(SEND|PUBLISH|DELETE|REMOVE|DESTROY|PURGE|ERASE|WIPE)(?=[a-z])/g;
const JOINED_READ =
  /(?<=^|_)(get|list|search|find|read|fetch|lookup)(and|then|or(?=create|add|update))(?!roid)(?=[a-z])/g;

/** A name in one word, `postmessage`, is taken for a verb and its object. A needless question does no harm. */
const LEADING_VERB = new RegExp(
  `^(${[...MUTATION_VERBS, ...PLAIN_VERBS, ...SENDING_NOUNS, ...ACTING_NOUNS].join('|')})(?!e?[dr]s?$|t?ings?$|ments?$)(?=[a-z]{3,}$)`,
);

type Clause = readonly string[];

const ACTS = new Set([
  ...MUTATION_VERBS,
  ...PLAIN_VERBS,
  ...SENDING_NOUNS,
  ...ACTING_NOUNS,
  ...wordSet('send publish delete remove destroy purge erase wipe drop revoke notify'),
]);

/** They say how or how often, and leave the verb what it is: `bulkupdate`, `unassign`. */
const MANNER = /^(?:auto|batch|bulk|force|mass|multi|re|un)(?=[a-z]{3})/;

/** The act that a word is a form of: `deleting`, `autopay`. */
function actBehind(word: string, mayEndInS: boolean): string | undefined {
  const stem = word.replace(/ing$/, '');
  const forms = stem === word ? [word] : [stem, `${stem}e`, stem.replace(/(.)\1$/, '$1')];
  if (mayEndInS) forms.push(word.replace(/s$/, ''));
  return [...forms, ...forms.map((form) => form.replace(MANNER, ''))].find((form) => ACTS.has(form));
}

/** The first word in its plain form. In `posts_list` and `booking_details` it is only the subject. */
function withPlainVerb([first = '', ...rest]: Clause): Clause {
  const next = rest[0] ?? '';
  const isSubject =
    READ_ONLY_PREFIXES.has(rest.at(-1) ?? '') || READ_ONLY_PREFIXES.has(next) || FACETS.has(next);
  const isThing = isSubject || /^(?:booking|setting|mailing)$/.test(first);
  const mayEndInS =
    rest.length > 0 && ![SENDING_NOUNS, ACTING_NOUNS].some((nouns) => nouns.has(first.slice(0, -1)));
  return [(!isThing && actBehind(first, mayEndInS)) || first, ...rest];
}

/** These join two acts only where an act follows: `search/refund` and `find_before_emailing`, not `search/issues`. */
const LOOSE_JOINT = /(?:[/|,;>]+|[_-](?:before|after|while)[_-])(?=([a-z]+))/gi;

/** `flag_as_read` changes a state, although it ends like a read. */
const SETS_STATE = /(?<=^|_)(?:flag|toggle|make|tag|label)(?=_(?:[a-z]+_)*(?:un)?read$)/;

/** The words of each thing that a name says: `findAndEmail` says two. */
const clausesOf = (toolName: string): Clause[] =>
  toSnakeCase(
    toolName
      .normalize('NFKC')
      .replaceAll(/\p{Cf}/gu, '')
      .replaceAll(/[&+]/g, '_and_')
      .replaceAll(LOOSE_JOINT, (joint, word: string) =>
        actBehind(word.toLowerCase(), false) ? '_and_' : joint,
      )
      .replaceAll(CAPITAL_VERB, '$1_'),
  )
    .replaceAll(JOINED_READ, '$1_$2_')
    .replace(LEADING_VERB, '$1_')
    .replace(SETS_STATE, 'mark')
    .split(CONJUNCTIONS)
    .map((clause) => withPlainVerb(clause.split('_')));

/** Whether one of the words is the verb of its clause, and not what is read: `post_note`, not `get_post`. */
function hasVerb(clause: Clause, verbs: ReadonlySet<string>): boolean {
  const reading = clause.findIndex((word) => READ_ONLY_PREFIXES.has(word));
  if (reading === -1) return clause.some((word) => verbs.has(word));
  return clause.slice(0, reading).some((word) => verbs.has(word));
}

/** In `email_search` and `refund_get_status` the first word only names the subject. */
const hasNounAsVerb = (clause: Clause, nouns: ReadonlySet<string>): boolean =>
  hasVerb(clause, nouns) && !READ_ONLY_VERBS.has(clause.at(-1) ?? '') && !clause.slice(0, 2).includes('get');

export const looksLikeDestructive = (toolName: string): boolean =>
  clausesOf(toolName).some((clause) => clause.some((word) => DESTROYS.test(word)));

export const looksLikeExternalSend = (toolName: string): boolean =>
  clausesOf(toolName).some((clause) => {
    if (clause.some((word) => SENDS.test(word))) return true;
    if (clause[0] === 'check') return false;
    // Further back, as in `crm_update_email_template`, it is only what another verb works on.
    const verb = clause.findIndex((word) => MUTATION_VERBS.has(word));
    return hasNounAsVerb(verb === -1 ? clause : clause.slice(0, Math.max(2, verb)), SENDING_NOUNS);
  });

/** Whether a name leaves no doubt that the tool acts, whatever its server says of it. */
export function namesAct(toolName: string): boolean {
  if (looksLikeDestructive(toolName) || looksLikeExternalSend(toolName)) return true;
  return clausesOf(toolName).some((clause, index, clauses) => {
    // Only its server knows whether `execute_query` can write.
    const words = clause.filter((word) => word !== 'execute');
    if (hasVerb(words, MUTATION_VERBS) || hasNounAsVerb(clause, ACTING_NOUNS)) return true;
    if (clause.some((word) => PLAIN_VERBS.has(word))) return true;
    // What is joined to a bare verb is a verb, known or not: `search_and_escalate`.
    const joinedTo = clauses[index - 1]?.at(-1);
    if (joinedTo === undefined || READ_ONLY_PREFIXES.has(clause[0] ?? '')) return false;
    return READ_ONLY_PREFIXES.has(joinedTo) || !isThings(clause);
  });
}

/** No list of verbs is complete, so only what is surely no verb passes: `list_users_and_groups`, `get_name_and_address`. */
const isThings = ([first = '', ...rest]: Clause): boolean =>
  rest.length === 0 && (/[^sui]s$|^(?:address|loss)$/.test(first) || FACETS.has(first));

/** In `fetch_url_post_data` "post" may be a second verb; in `get_post_comments` and `get_email_thread` it is none. */
const mayHideVerb = (clause: Clause): boolean =>
  clause.some((word, index) => {
    const next = clause[index + 1];
    if (next === undefined || !(SENDING_NOUNS.has(word) || ACTING_NOUNS.has(word))) return false;
    return !isThings([next]) && !READ_ONLY_PREFIXES.has(next);
  });

/** Whether a name says that the tool may change something, perhaps besides reading: `get_or_create_contact`. */
export function namesMutation(toolName: string): boolean {
  const clauses = clausesOf(toolName);
  return (
    namesAct(toolName) ||
    clauses.flat().some((word) => MUTATION_VERBS.has(word)) ||
    clauses.some(mayHideVerb) ||
    (clauses.length > 1 && !clauses[0]?.some((word) => READ_ONLY_PREFIXES.has(word)))
  );
}

/** True when a tool's name says that it only reads. Such tools run without asking the owner. */
export function inferReadOnlyHint(toolName: string): true | undefined {
  if (namesMutation(toolName)) return undefined;
  const words = toSnakeCase(toolName).split('_');
  const isReading =
    (words.length > 1 && READ_ONLY_PREFIXES.has(words[0] ?? '')) || READ_ONLY_VERBS.has(words.at(-1) ?? '');
  return isReading || undefined;
}
