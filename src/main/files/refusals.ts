/** Why a file cannot be read, and what the owner is told. Loaded by the worker too, so it imports nothing. */
export const REFUSALS = {
  missing: 'This file cannot be opened: check that it is still there and that you may read it.',
  locked:
    'This file has a password or is in an older format: save a copy in the current format, without a password, and use that.',
  damaged:
    'This file is damaged, incomplete or not what its name says: save or download it again and use the new copy.',
  too_large: 'This file holds too much to be read: split it into smaller files and use those.',
  unsafe: 'This file is built in an unsafe way and was not read: ask its sender for a fresh copy or a PDF.',
} as const;

export type RefusalReason = keyof typeof REFUSALS;

/** Thrown where a file is read. It reaches other areas as an `UnreadableFileError`. */
export class Refusal extends Error {
  override readonly name = 'Refusal';
  readonly reason: RefusalReason;

  constructor(reason: RefusalReason, options?: ErrorOptions) {
    super(REFUSALS[reason], options);
    this.reason = reason;
  }
}
