/** A secret in something that was about to leave the workspace, or to come into it. */
export interface SecretHit {
  /** From the item down to the field. */
  where: string;
  what: string;
  /** Never the value itself. */
  masked: string;
  /** What may be a secret or not, as it stands there: the owner is asked. Only for his eyes, and never logged. */
  passage?: string;
}

export const describeHit = ({ what, where, masked }: SecretHit): string =>
  `${what} was found in ${where} (${masked})`;

export const blockingMessage = (hit: SecretHit): string =>
  `Can't share yet: ${describeHit(hit)}. Remove it and try again.`;
