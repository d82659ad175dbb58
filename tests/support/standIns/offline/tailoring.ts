/*
 * Answers three kinds of request, told apart by the words with which their instructions open:
 * requirements become checks, one check becomes a proposed section, and a text gets a canned
 * rewrite. The first two answers are JSON in a string, the last is plain text.
 */
import type { ModelRequest } from '../modelStandIns.ts';

/**
 * A missing tag gives an empty string, so a prompt without requirements leads to no checks.
 */
const between = (text: string, tag: string) => text.split(`<${tag}>`)[1]?.split(`</${tag}>`)[0] ?? '';

/** A check for each line. One that the document holds word for word is covered; one about pages is a format rule. */
function analyse(prompt: string) {
  const lines = between(prompt, 'requirements')
    .split('\n')
    .filter((line) => line.trim() !== '');
  const document = between(prompt, 'document').toLowerCase();
  return {
    detectedKind: 'customer brief',
    checks: lines.map((text, at) => ({
      label: `R-${at + 1}`,
      text,
      targetSection: text.split(/\s+/).slice(0, 3).join(' '),
      blocking: !/optional/i.test(text),
      coverage: document.includes(text.toLowerCase()) ? 'passing' : 'failing',
      autoCheckable: /\b(pages?|font|margins?)\b/i.test(text),
    })),
  };
}

function propose(prompt: string) {
  // The check must stand as JSON on the single line after CHECK. Without it the fallback is an
  // empty object, and both fields are undefined.
  const { text, targetSection } = JSON.parse(/^CHECK:\n(.*)/m.exec(prompt)?.[1] ?? '{}') as Record<
    string,
    string
  >;
  // The last match in the prompt is where the new blocks go. Only one of the two groups takes part
  // in a match, and join writes the other, undefined, as nothing.
  const referenceId = [...prompt.matchAll(/ends with \[(.+?)\]|^\[(.+?)\] paragraph/gm)]
    .at(-1)
    ?.slice(1)
    .join('');
  const opening = prompt.includes('turned this proposal down') ? 'Put another way' : 'We meet this';
  const blocks = [
    { type: 'heading', props: { level: 2 }, content: targetSection },
    { type: 'paragraph', content: `${opening}: ${text}` },
  ];
  return {
    summary: `Add a section on ${targetSection}`,
    verification: 'review',
    operations: [{ op: 'insert_blocks', referenceId, placement: 'after', blocks }],
  };
}

function rewrite(prompt: string): string {
  const instruction = /^USER INSTRUCTION:\n(.*)/.exec(prompt)?.[1];
  // An instruction that starts with "Continue" skips this branch, so the original document is not
  // repeated in the answer.
  if (prompt.includes('ORIGINAL DOCUMENT:') && !instruction?.startsWith('Continue')) {
    return `${prompt.split('ORIGINAL DOCUMENT:\n')[1]}\n\nA stand-in was asked: ${instruction}`;
  }
  return instruction ? `A stand-in was asked: ${instruction}` : `${prompt}\n\nA stand-in read this.`;
}

/** Answers "Tailor a document…" and the editor's "Ask AI". Nothing for other questions. */
export function answerAsTailor({ prompt, body }: Pick<ModelRequest, 'prompt' | 'body'>): string | undefined {
  // Each phrase is sought with a quote before it, to find it where a JSON string begins.
  const sent = JSON.stringify(body);
  if (sent.includes('"You turn a set of REQUIREMENTS')) return JSON.stringify(analyse(prompt));
  if (sent.includes('"You revise a block document')) return JSON.stringify(propose(prompt));
  return sent.includes('"You edit texts for the owner') ? rewrite(prompt) : undefined;
}
