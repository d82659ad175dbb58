/** A connection cannot be had without the owner, and this attempt must not open a browser. */
export class ReauthRequiredError extends Error {
  override readonly name = 'ReauthRequiredError';
  readonly connectionId: string;

  constructor(connectionId: string) {
    super(`Non-interactive connect requires re-authorization for ${connectionId}`);
    this.connectionId = connectionId;
  }
}
