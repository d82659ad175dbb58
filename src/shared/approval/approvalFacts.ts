import { UUID } from '../ids.ts';
import { isRecord } from '../isRecord.ts';
import { TriggerConfigSchema, type TriggerConfig } from '../schemas/triggerConfig.ts';
import { describeCron, onceAt } from '../workflowSchedule.ts';
import { approvalArgAt, labelFor, type ArgPath } from './approvalArgs.ts';
import type { ApprovalFact, KnownOfCall } from './approvalPresentation.ts';
import { isBankAccount } from './moneyInCall.ts';

export interface FactOptions {
  /** What stands first, by argument, under these labels. All other arguments follow. */
  labels?: Readonly<Record<string, string>>;
  /** The argument with the words that go out or are kept. It comes last and needs no label. */
  words?: string;
  /** Those words are a program or a file, and nothing that is written to somebody. */
  isCode?: true;
  /** Only for machines, or told elsewhere on the card. */
  without?: readonly string[];
  /** Nobody here knows which ids of somebody else's tool matter: one may be whoever is paid. */
  withIds?: true;
  /** Where the arguments stand that are told of. */
  at?: ArgPath;
}

/**
 * What the arguments say. Only what a card names can be left out: whatever else the agent has put in stands there as
 * well, so that nothing is approved unseen.
 */
export function factsOf(
  args: Record<string, unknown>,
  known: KnownOfCall | undefined,
  { labels = {}, words = '', isCode, without = [], withIds, at = [] }: FactOptions = {},
): ApprovalFact[] {
  const given = approvalArgAt(args, at);
  const fields = new Map(Object.entries(isRecord(given) ? given : {}).filter(([, value]) => value != null));
  const tell = (name: string, label: string): ApprovalFact => {
    const value = fields.get(name);
    const named = namesOf(value, known);
    if (named !== undefined) {
      const documents = [value].flat().map(String);
      const canOpen = documents.every((id) => Object.hasOwn(known?.documents ?? {}, id));
      return { label, text: named, ...(canOpen && { documents }) };
    }
    const before = known?.current?.[name];
    return {
      label,
      path: [...at, name],
      ...(before !== undefined && { before, text: valueInWords(value) }),
    };
  };

  const first = Object.keys(labels).filter((name) => fields.has(name));
  const others = [...fields.keys()].filter(
    (name) => name !== words && !Object.hasOwn(labels, name) && !without.includes(name),
  );
  const readable = others.filter(
    (name) => withIds || !isForMachines(fields.get(name)) || namesOf(fields.get(name), known),
  );
  // A call that names nothing but ids must still say which.
  const isSilent = first.length + readable.length === 0 && !fields.has(words);
  return [
    ...first.map((name) => tell(name, labels[name] ?? name)),
    ...(isSilent ? others : readable).map((name) => tell(name, labelOf(name))),
    ...(fields.has(words) ? [{ ...tell(words, ''), ...(isCode && { isCode }) }] : []),
  ];
}

/** Whoever reads "playbookId" is told of a playbook. */
const labelOf = (name: string): string => labelFor(name).replace(/ ids?$/i, '');

const CHECKSUM = /^(?=.*\d)(?=.*[a-f])[\da-f]{16,}$/i;

/** An id or a checksum, which nobody can read. */
export function isForMachines(value: unknown): boolean {
  if (Array.isArray(value)) return value.length > 0 && value.every(isForMachines);
  return typeof value === 'string' && (UUID.test(value) || (CHECKSUM.test(value) && !isBankAccount(value)));
}

/** What the ids are called, each on a line of its own; undefined unless all of them are known. */
export function namesOf(value: unknown, { names = {} }: KnownOfCall = {}): string | undefined {
  const ids = (Array.isArray(value) ? value : [value]).map(String);
  const isKnown = ids.length > 0 && ids.every((id) => Object.hasOwn(names, id));
  return isKnown ? ids.map((id) => names[id]).join('\n') : undefined;
}

/** A value on as many lines as it takes, to be compared with another. `names`: what the ids in it stand for. */
export function valueInWords(value: unknown, names: Readonly<Record<string, string>> = {}): string {
  if (typeof value === 'string' && Object.hasOwn(names, value)) return names[value] ?? value;
  if (typeof value === 'boolean') return value ? 'Yes' : 'No';
  // A time stands for itself here.
  if (typeof value === 'string') return onceAt(value) ? value : describeCron(value);
  if (Array.isArray(value)) return value.map((item) => valueInWords(item, names)).join('\n');
  if (!isRecord(value)) return value == null ? '' : String(value as number);
  const trigger = TriggerConfigSchema.safeParse(value).data;
  if (trigger) return triggerInWords(trigger);
  return Object.entries(value)
    .filter(([, member]) => member != null)
    .map(([name, member]) => `${labelOf(name)}: ${valueInWords(member, names)}`)
    .join('\n');
}

function triggerInWords({ type, enabled, schedule = '', timezone }: TriggerConfig): string {
  if (type === 'manual') return 'When you start it';
  const when = type === 'webhook' ? 'When a webhook is called' : describeCron(schedule);
  return [when, timezone && `(${timezone})`, !enabled && 'switched off'].filter(Boolean).join(' ');
}
