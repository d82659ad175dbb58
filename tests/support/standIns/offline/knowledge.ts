/*
 * Answers two kinds of prompt about knowledge: the facts in a source, and whether two names mean
 * the same entity. For a source, extract goes through the text sentence by sentence and matches
 * each against two patterns, one for "our … is …" and one for a name with a verb. Its entities use
 * their own names as temporary ids, and claims and edges refer to them by these.
 */
import type { ModelRequest } from '../modelStandIns.ts';

const SOURCE = /^source_kind: \w+\n\n([^]*)$/;
const PAIR = /^Entity A: .*?name="(.*?)".*\nEntity B: .*?name="(.*?)".*\nAre A and B the same entity\?$/;

/** "Our supplier for vinyl is Nordfolie" */
const OUR_ROLE = /^(?:.*\s)?((?:our|my) (.+?) (?:is|are) (.+))$/i;
/** "Nordfolie delivers within three days" */
const ABOUT_NAME = /^((?:[A-Z][\p{L}\d&'-]*\s)+)((?:is|are|has|have|\p{Ll}+s)\b.*)$/u;
/**
 * Every word must begin with a capital: "Nordfolie" passes, "three days" does not.
 */
const NAME = /^(?:[A-Z][\p{L}\d&'-]*\s?)+$/u;
/**
 * Keeps out words that have a capital only because they open a sentence.
 */
const NO_NAME = /^(?:A|An|The|This|That|These|Those|It|He|She|We|They|You|I|Our|My|There|Here|Please)\b/;
const PERSON = /accountant|bookkeeper|lawyer|contact|manager|owner|founder|driver|installer|designer/i;

const MAX_CLAIMS = 6;

const snakeCase = (words: string): string => (words.toLowerCase().match(/[\p{L}\d]+/gu) ?? []).join('_');
const capitalised = (words: string): string => words.charAt(0).toUpperCase() + words.slice(1);

/** Reads two plain forms of sentence, and nothing into questions or anything else. */
function extract(text: string) {
  const entities = new Map<string, object>();
  const claims: object[] = [];
  const edges: object[] = [];
  // Registers a name once and returns its id. The first mention settles type and summary; later
  // ones change nothing.
  const entity = (canonicalName: string, type: string, summary?: string): string => {
    const known = entities.get(canonicalName);
    entities.set(
      canonicalName,
      known ?? { tempId: canonicalName, type, canonicalName, summary, durability: 0.8 },
    );
    return canonicalName;
  };

  for (const line of text.split(/\n|(?<=[.!?])\s+/)) {
    // Strips list marks in front and full stops behind, but leaves a question mark, which the next
    // line looks for.
    const sentence = line.replace(/^[\s#>*•-]+|[\s.!]+$/g, '');
    if (sentence.endsWith('?') || claims.length === MAX_CLAIMS) continue;
    const [, said, role, value] = OUR_ROLE.exec(sentence) ?? [];
    const [, name, rest] = ABOUT_NAME.exec(sentence) ?? [];
    if (said && role && value) {
      const claim = { predicate: snakeCase(role), statement: `${capitalised(said)}.`, confidence: 0.9 };
      // A value that is no name, as in "Our opening hours are nine to five", becomes a claim
      // without a subject or an entity.
      if (!NAME.test(value)) {
        claims.push({ ...claim, objectValue: value });
        continue;
      }
      const named = entity(value, PERSON.test(role) ? 'person' : 'organization', `Our ${role}.`);
      // "Our supplier for vinyl is Nordfolie" gives the topic "Vinyl", the predicate
      // supplier_for_vinyl and an edge from Nordfolie to Vinyl with the relation supplier_for.
      const topic = / for (.+)$/.exec(role)?.[1];
      if (topic) {
        const about = entity(capitalised(topic), 'topic');
        claims.push({ ...claim, subjectTempId: named, objectTempId: about });
        edges.push({ fromTempId: named, toTempId: about, relation: snakeCase(role.replace(topic, '')) });
      } else {
        claims.push({ ...claim, subjectTempId: named, objectValue: role });
      }
    } else if (name && rest && !NO_NAME.test(name)) {
      // "Nordfolie delivers within three days" gives the predicate delivers_within_three, from the
      // first three words after the name.
      claims.push({
        subjectTempId: entity(name.trim(), 'organization'),
        predicate: snakeCase(rest.split(' ').slice(0, 3).join(' ')),
        objectValue: rest,
        statement: `${sentence}.`,
        confidence: 0.8,
      });
    }
  }
  return { entities: [...entities.values()], claims, edges };
}

/** What the extractor and the judge of namesakes are told. Nothing for other questions. */
export function answerAboutKnowledge({ prompt }: Pick<ModelRequest, 'prompt'>): string | undefined {
  const [, text] = SOURCE.exec(prompt) ?? [];
  if (text !== undefined) return JSON.stringify(extract(text));
  const [, a, b] = PAIR.exec(prompt) ?? [];
  if (a === undefined || b === undefined) return undefined;
  // One name must begin with the whole of the other. The added space makes "Nordfolie" and
  // "Nordfolie Print" a pair, but not "Nord" and "Nordfolie".
  return `${a} `.startsWith(`${b} `) || `${b} `.startsWith(`${a} `) ? 'YES' : 'NO';
}
