import type { CardQuestion, QuestionChoice, RoomResult } from '#shared/rooms/index.ts';

export type Answers = Readonly<Record<string, string>>;

/** A question's key is a model's text, and may be "constructor". */
export const answerTo = (answers: Answers, key: string): string =>
  (Object.hasOwn(answers, key) && answers[key]) || '';

export const suggestedChoice = ({ options, suggested }: CardQuestion): QuestionChoice | undefined =>
  options?.find(({ value }) => value === suggested);

/** The choice that an answer names, by its label or else by its value. */
export function pickedChoice({ options = [] }: CardQuestion, answer: string): QuestionChoice | undefined {
  const plain = (text: string) => text.trim().toLowerCase();
  return (
    options.find(({ label }) => label === answer) ??
    options.find(({ value }) => value === answer.trim()) ??
    options.find(({ label }) => plain(label) === plain(answer))
  );
}

/** The room's best guess stands in for every answer that the owner has neither given nor begun to type. */
export function answersWithGuesses(
  fields: readonly CardQuestion[],
  answers: Answers,
  typing: ReadonlySet<string> = new Set(),
): Record<string, string> {
  const guesses = fields.flatMap((field) => {
    const guess = suggestedChoice(field);
    const isOpen = !answerTo(answers, field.key).trim() && !typing.has(field.key);
    return guess && isOpen ? [[field.key, guess.label] as const] : [];
  });
  return { ...answers, ...Object.fromEntries(guesses) };
}

const INSTRUCTIONS: Partial<Record<RoomResult['workType'], string>> = {
  draft:
    'Rewrite the prepared reply from these answers, drop the questions they settle, and update the saved result. Keep it for my review; do not send it.',
  decision:
    'Please act on these and update the saved result. If they settle what to tell the sender, update it as a draft reply (workType draft) for my review.',
};

export const roomCardAnswerMessage = (
  { title, missing, workType }: Pick<RoomResult, 'title' | 'missing' | 'workType'>,
  answers: Answers,
): string =>
  [
    `Answers for "${title}":`,
    ...missing.map(({ key, label }) => `- ${label}: ${answerTo(answers, key).trim() || '(no answer)'}`),
    INSTRUCTIONS[workType] ?? 'Please act on these and update the saved result.',
  ].join('\n');
