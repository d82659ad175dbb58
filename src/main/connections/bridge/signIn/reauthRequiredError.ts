/** What a server asked for when it refused a request. */
export interface Challenge {
  scope?: string | undefined;
  resourceMetadataUrl?: string | undefined;
}

/** A connection cannot be had without the owner, and this attempt must not open a browser. */
export class ReauthRequiredError extends Error {
  override readonly name = 'ReauthRequiredError';
  readonly connectionId: string;
  /** Out of reach of the log and of masking: its address may repeat the key in the server's own. */
  readonly #challenge: Challenge;

  constructor(connectionId: string, challenge: Challenge = {}) {
    super(`Non-interactive connect requires re-authorization for ${connectionId}`);
    this.connectionId = connectionId;
    this.#challenge = challenge;
  }

  get challenge(): Challenge {
    return this.#challenge;
  }
}
