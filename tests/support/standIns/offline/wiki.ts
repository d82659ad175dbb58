import type { ModelRequest } from '../modelStandIns.ts';

const ENTITY = /^(source_kind: manual\n\n)?Entity: (.*)\nType: (.*)\n[^]*?Known facts.*\n([^]*)$/;
const SIGNALS = '{"known":{"confirmedFacts":';
const FILLERS = new Set(
  'a an are do does how is many much of our the to us we what which who you your'.split(' '),
);

interface Signal {
  ref: number;
  kind: string;
  text: string;
}

/** The facts as one paragraph, and the relationships as links. */
function prose(name: string, known: string): string {
  const [facts = [], relationships = []] = known
    .split('\n\nKnown relationships:\n')
    .map((list) => list.split('\n').map((line) => line.slice('- '.length)));
  const links = new Set(relationships.map((line) => `[[${line.replace(/^.*?: /, '')}]]`));
  const told =
    facts.filter((fact) => !fact.startsWith('(no ')).join(' ') || `Little is known of ${name} so far.`;
  return links.size > 0 ? `${told}\n\nSee also ${[...links].join(', ')}.` : told;
}

/** Every question that an agent asked is a gap, and all else is noise. */
function gapsIn(signals: Signal[]) {
  const isQuestion = ({ kind }: Signal) => kind.startsWith('ask_');
  const gaps = signals.filter(isQuestion).map(({ ref, text }) => {
    const words = (text.toLowerCase().match(/[\p{L}\d]+/gu) ?? [])
      .filter((word) => !FILLERS.has(word))
      .slice(0, 4);
    return {
      factKey: words.join('_'),
      label: words.join(' '),
      question: text,
      answerShape: 'text',
      signalRefs: [ref],
    };
  });
  return { gaps, ignoredRefs: signals.filter((signal) => !isQuestion(signal)).map(({ ref }) => ref) };
}

/** What the writer of wiki pages and the finder of knowledge gaps are told. Nothing for other questions. */
export function answerAboutWiki({ prompt }: Pick<ModelRequest, 'prompt'>): string | undefined {
  if (prompt.startsWith(SIGNALS))
    return JSON.stringify(gapsIn((JSON.parse(prompt) as { signals: Signal[] }).signals));
  const [, asSource, name, type, known = ''] = ENTITY.exec(prompt) ?? [];
  if (name === undefined) return undefined;
  const body = prose(name, known);
  return asSource ? `---ENTITY---\nname: ${name}\ntype: ${type}\n---\n${body}\n---END---` : body;
}
