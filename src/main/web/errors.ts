export type WebFailure =
  | 'unsupported_address'
  | 'private_network'
  | 'unreachable'
  | 'too_many_redirects'
  | 'timed_out'
  | 'too_large'
  | 'http_status'
  | 'unreadable';

/** An address could not be read. The message is for the owner and for agents. */
export class WebError extends Error {
  override readonly name: string = 'WebError';
  readonly code: WebFailure;

  constructor(code: WebFailure, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

export class PrivateNetworkError extends WebError {
  override readonly name = 'PrivateNetworkError';
  readonly url: string;

  constructor(url: string) {
    const host = URL.parse(url)?.hostname ?? url;
    super(
      'private_network',
      `The address leads to a private or local network (${host}). Only public web pages can be read.`,
    );
    this.url = url;
  }
}
