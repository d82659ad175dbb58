import { isRecord } from '../isRecord.ts';
import type { ArgPath } from './approvalArgs.ts';
import type { FactOptions } from './approvalFacts.ts';
import type { ApprovalFact } from './approvalPresentation.ts';

/** A call while its card is written. */
export interface CallToTell {
  args: Record<string, unknown>;
  /** A text of the arguments, short enough for a title. */
  quote: (...path: ArgPath) => string | undefined;
  /** What an id in the arguments stands for. */
  name: (...path: ArgPath) => string | undefined;
}

type Told = string | ((call: CallToTell) => string);

/** How the owner is told of one tool's calls. */
export interface KnownAct extends FactOptions {
  /** What will happen, as a question. */
  title: Told;
  /** What that changes or costs, and whether it can be taken back. */
  does: Told;
  /** The act's own word, for its button. */
  confirm: Told;
  /** Where it happens, for an act that leaves through no service. */
  place?: string;
  /** What else the owner must know. It stands before the words that go out. */
  tells?: (call: CallToTell) => ApprovalFact[];
}

/** By the tool's own name. One tool may do things that have little in common. */
export type KnownActs = Readonly<Record<string, KnownAct | ((call: CallToTell) => KnownAct | undefined)>>;

/** What the owner has to fear from an act inside Tavrin. */
export const STAYS = 'Nothing leaves Tavrin.';

/** A fact without a value is none. */
export const tell = (label: string, text: string | undefined): ApprovalFact[] =>
  text ? [{ label, text }] : [];

/** A list of objects, as a model may or may not have written one. */
export const listOf = (value: unknown): Record<string, unknown>[] =>
  (Array.isArray(value) ? value : []).map((item) => (isRecord(item) ? item : {}));
