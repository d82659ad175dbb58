/** The connection ended as if all was said, but the model had not finished. */
export class IncompleteAnswerError extends Error {
  override readonly name = 'IncompleteAnswerError';

  constructor() {
    super("The AI provider's answer broke off before its end. Try again.");
  }
}
