import type { ModelRequest } from '../modelStandIns.ts';

const QUESTION = /^Playbook: (.*)\n\nRun outputs \(truncated to 4 KB\):\n([^]*)$/;

/** The lines of a run's answer without their Markdown. The answer stands in a JSON list that may be cut off. */
const plainLines = (outputs: string): string[] =>
  outputs
    .replace(/^\["|"\]$/g, '')
    .replaceAll('\\"', '"')
    .split(/\\n|\n/)
    .map((line) => line.replace(/\[([^\]]*)\]\([^)]*\)/g, '$1').replace(/^[\s#>-]+|\*\*/g, ''))
    .filter((line) => /\p{L}/u.test(line) && !line.startsWith('|'));

/** What the summary model, the publisher and the judge say of a finished run, in the run's own words. Nothing for other questions. */
export function answerAboutRun({ prompt, body }: Pick<ModelRequest, 'prompt' | 'body'>): string | undefined {
  if (prompt.startsWith('SESSION OBJECTIVE:') && prompt.includes('FINAL ARTIFACT')) {
    return JSON.stringify({ verdict: 'satisfies', missingSignals: [], suggestion: '' });
  }
  const [, name, outputs] = QUESTION.exec(prompt) ?? [];
  if (outputs === undefined) return undefined;
  const [first = 'The run is finished.', ...others] = plainLines(outputs);
  const summary = {
    headline: `${name || 'A run'} is done`.slice(0, 80),
    teaser: first.slice(0, 280),
    highlights: others.slice(0, 3).map((line) => line.slice(0, 120)),
  };
  const wantsCards = JSON.stringify(body).includes('itemKey');
  const card = { ...summary, itemKey: 'result', topic: (name || 'Briefing').slice(0, 40), importance: 60 };
  return JSON.stringify({ silent: false, ...(wantsCards ? { items: [card] } : summary) });
}
