import { createRequire } from 'node:module';
import type * as Tldts from 'tldts';
import { parseFromHeader } from '#shared/email/parseFromHeader.ts';
import {
  MAX_SENDER_SUMMARIES,
  SENDER_PREFERENCE_CLEAR_NOTE,
  SENDER_PREFERENCE_NOTES,
  type OwnerRank,
  type ProgramWorkClassification,
  type ProgramWorkSession,
  type SenderSummaryInput,
} from '#shared/rooms/index.ts';
import { clipLine, listIds, oneLine } from './texts.ts';

const SENDER_SUMMARY_MAX = 280;
/** Mailboxes that say nothing about who writes: the domain names the sender then. */
const ROLE_MAILBOX =
  /^(no-?reply|do-?not-?reply|notifications?|mailer|news(letter)?|info|hello|mail|alerts?|updates?)\b/;

// Grouping is synchronous, and the application's start must not pay for the list of suffixes.
const require = createRequire(import.meta.url);
let tldts: typeof Tldts | undefined;

/** The organisation's domain. Shops on one hosting domain are organisations of their own. */
export function registrableDomain(domain: string): string {
  tldts ??= require('tldts') as typeof Tldts;
  return tldts.getDomain(domain, { allowPrivateDomains: true }) ?? domain.toLowerCase();
}

const domainOf = (address: string) => address.slice(address.lastIndexOf('@') + 1);

/** "Dana Reyes" for dana.reyes@…, "Northstar" for no-reply@mail.northstar.com. */
export function displayNameForAddress(address: string): string {
  const at = address.lastIndexOf('@');
  if (at < 1) return address;
  const mailbox = address.slice(0, at).toLowerCase().replace(/\+.*/, '');
  const name = ROLE_MAILBOX.test(mailbox)
    ? registrableDomain(domainOf(address)).replace(/\..*/, '')
    : mailbox;
  const words = name.split(/[._-]+/).filter(Boolean);
  return words.map((word) => word.charAt(0).toUpperCase() + word.slice(1)).join(' ') || address;
}

type Attributed = Pick<ProgramWorkClassification, 'facts' | 'sourceActor'>;

/** What the scan saw holds over what the agent wrote. */
export const senderAddressFor = ({ facts, sourceActor }: Attributed): string | null =>
  facts?.fromAddress?.toLowerCase() || parseFromHeader(sourceActor).address;

/** The address stands in for a missing name. */
export const senderNameFor = (item: Attributed): string =>
  oneLine(item.facts?.fromName || parseFromHeader(item.sourceActor).name || senderAddressFor(item) || '');

/** It is empty for an item without a sender. */
export const senderKeyFor = (item: Attributed): string =>
  senderAddressFor(item) ?? senderNameFor(item).toLowerCase();

export interface SenderIdentity {
  key: string;
  name: string | null;
  address: string | null;
}

export const hasDisplayName = ({ name }: Pick<SenderIdentity, 'name'>): boolean =>
  name !== null && /[\p{L}\p{N}]/u.test(name) && !name.includes('@');

/** One group for each sender. One name on several addresses of one organisation is one sender. */
export function groupBySender<Line extends SenderIdentity>(lines: readonly Line[]): Line[][] {
  const identityOf = ([key, members]: [string, Line[]]) => {
    const name = members.find(hasDisplayName)?.name;
    const address = members.find((member) => member.address)?.address;
    return name && address
      ? `name:${name.trim().toLowerCase()}@${registrableDomain(domainOf(address))}`
      : `key:${key}`;
  };
  const byKey = Map.groupBy(lines, ({ key }) => key);
  return [...Map.groupBy(byKey, identityOf).values()].map((groups) =>
    groups.flatMap(([, members]) => members),
  );
}

export interface OwnerSenderPreference {
  senderKey: string;
  name: string;
  address: string | null;
  preference: OwnerRank;
}

const PREFERENCE_OF_NOTE = new Map<string | null, OwnerRank | null>([
  [SENDER_PREFERENCE_NOTES.raise, 'raise'],
  [SENDER_PREFERENCE_NOTES.lower, 'lower'],
  [SENDER_PREFERENCE_CLEAR_NOTE, null],
]);

/** The owner's last word on each sender, in whichever review it was given. */
export function ownerSenderPreferences(sessions: readonly ProgramWorkSession[]): OwnerSenderPreference[] {
  const latest = new Map<string, { at: string; preference: OwnerRank | null; item: Attributed }>();
  for (const { corrections, classifications } of sessions) {
    const treatments = corrections.filter(({ kind }) => kind === 'sender_treatment');
    if (treatments.length === 0) continue;
    const items = new Map(classifications.map((item) => [item.sourceItemId, item]));
    for (const { sourceItemId, note, at } of treatments) {
      const preference = PREFERENCE_OF_NOTE.get(note);
      const item = items.get(sourceItemId);
      if (preference === undefined || !item) continue;
      const key = senderKeyFor(item);
      if (key && at >= (latest.get(key)?.at ?? '')) latest.set(key, { at, preference, item });
    }
  }
  return [...latest].flatMap(([senderKey, { preference, item }]) =>
    preference ? { senderKey, name: senderNameFor(item), address: senderAddressFor(item), preference } : [],
  );
}

const plainLabel = (label: string) => oneLine(label).toLowerCase();
const looseLabel = (label: string) =>
  `~${label
    .toLowerCase()
    .replace(/\bvia\b/g, '')
    .replace(/[^\p{L}\p{N}]/gu, '')}`;

/** Every way in which the agent may name a reviewed sender. */
function senderKeysByLabel(classifications: readonly ProgramWorkClassification[]): Map<string, string> {
  const keys = new Map<string, string>();
  for (const item of classifications) {
    const key = senderKeyFor(item);
    if (!key) continue;
    keys.set(key, key);
    for (const label of [senderNameFor(item), item.sourceActor, item.facts?.fromName]) {
      if (!label) continue;
      const loose = looseLabel(label);
      for (const form of loose.length > 3 ? [plainLabel(label), loose] : [plainLabel(label)]) {
        if (!keys.has(form)) keys.set(form, key);
      }
    }
  }
  return keys;
}

/** Keeps the agent's summaries of senders that it really reviewed. The note tells it of the others. */
export function reconcileSenderSummaries(
  classifications: readonly ProgramWorkClassification[],
  raw: readonly SenderSummaryInput[],
): { summaries: ProgramWorkSession['senderSummaries']; note: string | null } {
  const keys = senderKeysByLabel(classifications);
  const summaries: ProgramWorkSession['senderSummaries'] = [];
  const dropped: string[] = [];
  for (const { sender, summary: written } of raw.slice(0, MAX_SENDER_SUMMARIES)) {
    if (!sender.trim()) continue;
    const { address, name } = parseFromHeader(sender);
    const senderKey = [
      address,
      name?.toLowerCase(),
      plainLabel(sender),
      looseLabel(name ?? sender),
      looseLabel(sender),
    ]
      .map((label) => (label ? keys.get(label) : undefined))
      .find((key) => key !== undefined);
    const summary = clipLine(written, SENDER_SUMMARY_MAX);
    if (!senderKey) dropped.push(clipLine(sender, 60));
    else if (summary && !summaries.some((kept) => kept.senderKey === senderKey)) {
      summaries.push({ senderKey, sender: clipLine(sender, 320), summary });
    }
  }
  if (dropped.length === 0) return { summaries, note: null };
  const noun = dropped.length === 1 ? 'summary' : 'summaries';
  const note = `dropped ${dropped.length} sender ${noun} for a sender not in this review (${listIds([...new Set(dropped)])})`;
  return { summaries, note: clipLine(note, 500) };
}
