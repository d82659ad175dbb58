/** No way leads to the model until the owner changes a setting. */
export class ModelUnavailableError extends Error {
  override readonly name = 'ModelUnavailableError';
  /** As the gateway notes it. */
  model: string | undefined;
}

/** The pictures of a request can't reach the model. */
export class ImagesUnavailableError extends Error {
  override readonly name = 'ImagesUnavailableError';
  readonly ownerReason: string;

  constructor(ownerReason: string) {
    super(ownerReason);
    this.ownerReason = ownerReason;
  }
}

/** The connection ended as if all was said, but the model had not finished. */
export class IncompleteAnswerError extends Error {
  override readonly name = 'IncompleteAnswerError';

  constructor() {
    super("The AI provider's answer broke off before its end. Try again.");
  }
}
