import { isRecord } from './isRecord.ts';

interface AbsentValues {
  /** Written for an absent value. */
  text: string;
  /** Leaves out members without a value. */
  skipMembers?: true;
}

/**
 * JSON that is the same text for the same value: members by name, no blanks. Stored records hold hashes of it, so
 * none of the forms may change, and none can stand for another.
 */
const canonicalForm =
  ({ text, skipMembers }: AbsentValues) =>
  (value: unknown): string => {
    const write = (part: unknown): string => {
      if (Array.isArray(part)) return `[${Array.from(part, write).join(',')}]`;
      if (!isRecord(part)) return JSON.stringify(part) ?? text;
      const members = Object.keys(part)
        .filter((key) => !skipMembers || part[key] !== undefined)
        .sort()
        .map((key) => `${JSON.stringify(key)}:${write(part[key])}`);
      return `{${members.join(',')}}`;
    };
    return write(value);
  };

/** What the owner of a room approves, what a plan was compiled from, and what an organization is told. */
export const stableJson = canonicalForm({ text: 'null', skipMembers: true });

/** What makes one send of a run the same as another. */
export const identityText = canonicalForm({ text: 'null' });

/** What was sent from a chat. */
export const idempotencyText = canonicalForm({ text: '' });
