/** Something the owner asked for that cannot be done; the message is written for them. */
export class ServiceError extends Error {
  override readonly name = 'ServiceError';
  readonly code: ServiceErrorCode;

  constructor(code: ServiceErrorCode, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

/** As the window reads them. */
export type ServiceErrorCode =
  | 'UNAUTHORIZED'
  | 'BAD_REQUEST'
  | 'FORBIDDEN'
  | 'CONFLICT'
  | 'NOT_FOUND'
  | 'PRECONDITION_FAILED'
  | 'UNPROCESSABLE_CONTENT'
  | 'PAYLOAD_TOO_LARGE'
  | 'TOO_MANY_REQUESTS'
  | 'INTERNAL_SERVER_ERROR';

/** Not possible as things stand; the message says what to do first. */
export const refusal = (message: string) => new ServiceError('PRECONDITION_FAILED', message);

/** Something else has changed or taken what was asked for. */
export const conflict = (message: string) => new ServiceError('CONFLICT', message);

/** What was entered or sent cannot be used. */
export const badRequest = (message: string) => new ServiceError('BAD_REQUEST', message);
