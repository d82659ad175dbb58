import type { Mailbox } from '#tests/support/standIns/gmail/mailbox.ts';
import type { ToolCall } from '#tests/support/standIns/script.ts';

/**
 * Something that an owner has asked for, with the answers that a capable mind gave when it read nothing but the
 * questions. Whoever rewords a prompt finds here what it has to go on saying.
 *
 * Wherever it says `Words`, all of them must stand in one passage, in any order and anywhere in the text: a point of the
 * prompt, a tool with its fields, a mail. Each may be the beginning of a longer word. They are those few that any other
 * wording would keep.
 */
export interface Wish {
  name: string;
  /** What a model may be asked in all. `npm run bench -- wishes` measures it. */
  costs: { questions: number; tokens: number };
  /** What lies in the owner's mailbox, folder and books besides. */
  world?: (place: Place) => unknown;
  moments: Moment[];
  /** All that is different in the end: mails, documents, jobs, to-dos, cards, memories. */
  leaves?: Words[];
}

export type Words = string;

export interface Place {
  mailbox: Mailbox;
  /** Puts a file into the owner's folder. */
  keep(path: string, content: string | Uint8Array): void;
  /** Brings a Word file into Documents, which keeps it as it is. */
  bringIn(path: string): Promise<void>;
  /** Begins and ends in the owner's time. */
  plan(event: { summary: string; location: string; start: string; end: string }): void;
}

/** One message of the owner, in a new chat unless it goes on with the last one, or a job that starts by itself. */
export interface Moment {
  /** In the owner's time. */
  at?: string;
  says?: string;
  goesOn?: true;
  answers: Answer[];
  /** What the owner is asked meanwhile, in the chat or on Home. To all else he says no. */
  agreesTo?: Words[];
  /** What the model finds in the owner's words that is worth keeping, and what had it look for that. */
  told?: { from: Words[]; facts: { fact: string; about: string; kind: string }[] };
}

/**
 * Besides what it names, each tool that it calls must be on offer, with every field that it fills in. An id is taken
 * from the question as well: `{{Message ID: Julia brownies}}` is the one in the passage with these words.
 */
export interface Answer {
  /** What it could not have been given without. */
  from?: Words[];
  text?: string;
  calls?: ToolCall[];
}
