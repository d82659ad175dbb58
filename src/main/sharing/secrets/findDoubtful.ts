/**
 * Owners write a login into an agent's instructions in as many ways as they speak, and no shape tells such a password
 * from another word. So whatever may be one is shown to the owner, who knows. That a question is cheap allows this to
 * be strict; an answer that is always the same would be no longer read, so what numbers invoices and days is left out.
 */

/** They name a secret. */
const NAMING =
  /^(?:pass(?:-?wor[dt]|code|phrase|wd)?|pwd?|kenn?wort|geheimwort|pin|passe|credential|(?:zugangs|anmelde|login)daten|contraseña|senha|wachtwoord|hasło|lösenord)s?$/i;
/** They speak of signing in, which more often happens without a password in the text. */
const SIGNING_IN =
  /^(?:log-?(?:in|on|ins)|sign-?in|logg(?:e|en|t|st)?|einlogg\w*|anmeld\w*|meld(?:e|en|et)?|zug[aä]ng\w*|account|konto|user(?:name)?|benutzer\w*|identifiants?|compte|cuenta)$/i;
const ASSIGNING = /^(?:[:=]|is|ist|lautet|→|[-–—])$/i;
/** What follows "the password is", or a colon, and is none. */
const NO_VALUE =
  /^(?:(?:in|im|on|at|by|von|vom|the|a|an|der|die|das|ein|eine|not|no|nicht|kein|never|nie|always|immer|to|zu|for|für|same|see|siehe|ask|frag\w*)|.*(?:ed|ing|lich|ig|bar|ert|iert|endet|ge\w+(?:en|t)|ver\w+(?:en|t)|hinterlegt)|required|needed|wrong|falsch|correct|richtig|valid|invalid|missing|empty|leer|known|unknown|bekannt|hidden|shown|given|kept|set|reset|sent|lost|safe|secret|geheim|optional|text|string|null|none|true|false|here|there|hier|dort|below|above|unten|oben)$/i;
/** Between a password and the word for it, as in "Tulip7 is the password". */
const BRIDGE = /^(?:is|as|the|your|my|our|a|ist|als|das|dein|mein|unser|mit|with|zum|for|für)$/i;

const JOINING = /^(?:[/:|,;–—-]|and|with|und|mit)$/i;

const EMAIL = /^[^\s@/:|]+@[^\s@/:|]+\.[a-z]{2,}/i;
const PIN_OF = /^(?:pin|passcode|geheimzahl|(?:zugangs|tür|tor|alarm|sicherheits|zutritts|safe)-?codes?)$/i;
const PIN_BEFORE_CODE = /^(?:access|door|gate|alarm|security|entry|safe)$/i;

/** With quotes, brackets and the end of a sentence taken off. A password may well end with an exclamation mark. */
const bare = (word: string): string => word.replace(/^["'„“”»«‚‘([*`]+|["'“”»«‘’)\]*`.,;:]+$/g, '');

const NUMBERING = [
  // An invoice, a quarter, a standard.
  /^[A-Z]{1,5}[-_/#]?\d+(?:[-_/.]\w+)*$/,
  // An amount, a time, a number of days.
  /^[^\p{L}]*\d[\d.,:/-]*[-\s]?(?:\p{L}{1,8}|%)?$/u,
  // A file or a website.
  /^[\w./-]+\.[a-z]{2,5}(?:\/.*)?$/i,
  /:\/\/|^\{|^<|@.+\./,
  // Code.
  /\?\.|=>|[=!]==|\w\(|\$\{/,
];

/** A word as people make them up for this: letters with figures or signs among them. */
function looksChosen(word: string): boolean {
  const hasSign = /\d/.test(word) || /[!$%&*+#?^~@§=](?=.)/.test(word);
  return (
    word.length >= 6 &&
    word.length <= 64 &&
    /\p{L}/u.test(word) &&
    hasSign &&
    !NUMBERING.some((form) => form.test(word))
  );
}

const isMixed = (word: string): boolean =>
  looksChosen(word) && (/[!$%&*+#?^~@§=]/.test(word) || (/\p{Lu}/u.test(word) && /\p{Ll}/u.test(word)));

const MAX_PASSAGE_CHARS = 240;
const CONTEXT_WORDS = 6;
const REACH_WORDS = 8;

/** The passages that may hold a password or a key. */
export const findDoubtful = (text: string): string[] => [
  ...parts(text).flatMap(passagesIn),
  ...Array.from(text.matchAll(DRAWN), ([key]) => key),
];

/** Like the keys of most services: a short name, and behind it what a computer has drawn. */
const DRAWN =
  /(?<![\w/.=-])(?!mcp_|custom_)[a-z]{2,10}(?:[_-][a-z\d]{1,8}){0,2}[_-](?=[a-z]*\d)(?=\d*[a-z])[a-z\d]{24,}(?![\w/.-])/gi;

/** Long texts have few lines in which a secret could be spoken of. Its value may stand in the next one. */
const SPEAKING =
  /pass|pwd?\b|p[ií]n\b|w[oa][cr][hrd]?t|[ck]ode|zahl|daten|log|sign|meld|zug|a[ck]+ount|konto|user|benutz|identif|compte|cuenta|credent|senha|has[łl]o|contrase|l[öo]sen|@/i;

function* parts(text: string): Generator<string> {
  let part: string[] = [];
  let isNext = false;
  for (const line of text.split('\n')) {
    const speaks = SPEAKING.test(line);
    if (speaks || isNext) part.push(line);
    else if (part.length > 0) yield part.splice(0).join('\n');
    isNext = speaks;
  }
  yield part.join('\n');
}

function passagesIn(text: string): string[] {
  const words = [...text.matchAll(/\S+/g)].map(([raw]) => ({ raw, word: bare(raw) }));
  const found: number[] = [];
  for (const [index, { word }] of words.entries()) {
    const at = secretNear(words, index, word);
    if (at !== undefined && !found.includes(at)) found.push(at);
  }
  return found.map((at) => {
    const from = Math.max(0, at - CONTEXT_WORDS);
    const passage = words.slice(from, at + 3).map(({ raw }) => raw);
    return `${from > 0 ? '… ' : ''}${passage.join(' ')}`.slice(0, MAX_PASSAGE_CHARS);
  });
}

type Words = readonly { raw: string; word: string }[];

/** Where a secret stands beside a word that speaks of one. */
function secretNear(words: Words, index: number, word: string): number | undefined {
  const [, paired = ''] = /^[^\s@]+@[^\s@/:|]+\.[a-z]{2,}[/:|](.+)$/i.exec(word) ?? [];
  if (looksChosen(paired)) return index;
  const [, name = '', value = ''] = /^([^:=]{2,20})[:=](\S{4,})$/.exec(word) ?? [];
  if (NAMING.test(name) && !NO_VALUE.test(value) && !/^[{<$]/.test(value)) return index;
  if (EMAIL.test(word)) return afterAddress(words, index);
  if (PIN_OF.test(word) || (/^codes?$/i.test(word) && PIN_BEFORE_CODE.test(words[index - 1]?.word ?? ''))) {
    const pin = indexAfter(words, index, 5, (next) => /^\d{4,8}$/.test(next));
    if (pin !== undefined) return pin;
  }
  if (NAMING.test(word)) {
    return (
      assigned(words, index) ??
      indexAfter(words, index, REACH_WORDS, looksChosen) ??
      indexBefore(words, index)
    );
  }
  const isLikely = (next: string, at: number) =>
    isMixed(next) || (looksChosen(next) && JOINING.test(words[at - 1]?.raw ?? ''));
  return SIGNING_IN.test(word) ? indexAfter(words, index, REACH_WORDS, isLikely) : undefined;
}

/** Not beyond the end of the sentence. */
function indexAfter(
  words: Words,
  index: number,
  reach: number,
  isFound: (word: string, at: number) => boolean,
): number | undefined {
  for (let at = index + 1; at <= index + reach && at < words.length; at++) {
    const { raw = '', word = '' } = words[at] ?? {};
    if (isFound(word, at)) return at;
    if (/[.!?]["'”“)]?$/.test(raw)) return undefined;
  }
  return undefined;
}

function indexBefore(words: Words, index: number): number | undefined {
  for (let at = index - 1; at >= 0 && at >= index - 5; at--) {
    const { word = '' } = words[at] ?? {};
    if (looksChosen(word)) return at;
    if (!BRIDGE.test(word)) return undefined;
  }
  return undefined;
}

/** "Password: tulip", "password = tulip", and "the password is tulip" at the end of what is said. */
function assigned(words: Words, index: number): number | undefined {
  const ends = /[:=]$/.test(words[index]?.raw ?? '');
  const sign = words[index + 1]?.raw ?? '';
  // "One pass is enough" speaks of something else.
  const isSaid = ASSIGNING.test(sign) && !(/^passe?$/i.test(words[index]?.word ?? '') && /^i/i.test(sign));
  const at = ends ? index + 1 : isSaid ? index + 2 : undefined;
  const value = at === undefined ? undefined : words[at];
  if (at === undefined || !value || value.word.length < 4 || NO_VALUE.test(value.word)) return undefined;
  if (/^[{<$]|:\/\//.test(value.word)) return undefined;
  const isLast =
    at === words.length - 1 ||
    /[.,;!"'”“]$/.test(value.raw) ||
    /^(?:and|und)$/i.test(words[at + 1]?.word ?? '');
  return isLast ? at : undefined;
}

/** "ann@example.com / Tulip7", "ann@example.com with Tulip7". */
function afterAddress(words: Words, index: number): number | undefined {
  const isJoined = JOINING.test(words[index + 1]?.raw ?? '');
  const at = isJoined ? index + 2 : index + 1;
  return looksChosen(words[at]?.word ?? '') ? at : undefined;
}
