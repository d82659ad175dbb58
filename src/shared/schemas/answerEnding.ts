/** How an answer ended that is not whole. A whole answer has none. */
export interface AnswerEnding {
  kind: 'stopped' | 'failed';
  /** For the owner. The answer's text ends with it too, in italics, since that is all a model reads. */
  note: string;
  /** Another API key would put it right. */
  needsKey?: true;
  /** Messages that were sent into the turn and that it never read. */
  unreadIds?: string[];
  /** What the question carried beside its words: another try carries it again. */
  askedWith?: {
    contextRefs?: { type: string; id: string }[];
    excludeContextIds?: string[];
    requiredReview?: unknown;
  };
}

/** The text of an unfinished answer. */
export const withNote = (text: string, { note }: AnswerEnding): string =>
  [text, `_${note}_`].filter(Boolean).join('\n\n');

export const withoutNote = (content: string, { note }: AnswerEnding): string =>
  content.endsWith(`_${note}_`) ? content.slice(0, -note.length - 2) : content;
