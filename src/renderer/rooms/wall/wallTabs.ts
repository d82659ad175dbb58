import type { ComponentType } from 'react';
import { RoomActivityTab } from '../details/activity/RoomActivityTab.tsx';
import { RoomChannelsTab } from '../details/channels/RoomChannelsTab.tsx';
import { ReviewDigest, type DeliverableProps } from './reviews/ReviewDigest.tsx';

export const CHANNELS_TAB_ID = 'channels';

const LABELS = {
  queue: 'Work',
  knowledge: 'Knowledge',
  documents: 'Documents',
  activity: 'Activity',
  records: 'Records',
  object: 'Open',
};

interface ParsedTab {
  kind: keyof typeof LABELS;
  params: { recordType?: string; ref?: { kind: 'artifact' | 'record'; id: string } };
}

export interface ShownTab extends ParsedTab {
  id: string;
  title?: string;
  origin: 'program' | 'user' | 'agent';
  /** False for the one source that is open for a look. */
  pinned: boolean;
  /** False hides it. */
  earned?: boolean;
  count?: number;
}

export const labelFor = ({ kind, params }: ParsedTab): string =>
  (kind === 'records' && params.recordType) || LABELS[kind];

/** The reverse of `tabId`. */
export function parseTabId(id: string): ParsedTab | undefined {
  if (id === 'queue' || id === 'knowledge' || id === 'documents' || id === 'activity')
    return { kind: id, params: {} };
  const [, kind, refId] = /^object:([^:]+):(.+)$/s.exec(id) ?? [];
  if (refId && (kind === 'artifact' || kind === 'record'))
    return { kind: 'object', params: { ref: { kind, id: refId } } };
  const [, recordType] = /^records:(.+)$/s.exec(id) ?? [];
  return recordType ? { kind: 'records', params: { recordType } } : undefined;
}

export type RoomEmailChannel =
  | { kind: 'rfp_pilot' | 'expense_intake'; setUp: boolean }
  | { kind: 'unavailable' };

interface RoomChannels {
  /** Undefined while that is not known. */
  email: RoomEmailChannel | undefined;
}

/** A room that can be given an address needs the tab, since that is where it gets one. */
export const channelsEarned = ({ email }: RoomChannels): boolean =>
  email !== undefined && email.kind !== 'unavailable';

export function wallTabsFor(channels: RoomChannels, { standard = false, workCount = 0 } = {}): ShownTab[] {
  const fixed = { params: {}, origin: 'program', pinned: true, earned: true } as const;
  const tabs: ShownTab[] = [
    { ...fixed, id: 'queue', kind: 'queue', title: 'Work', ...(workCount > 0 && { count: workCount }) },
    { ...fixed, id: 'documents', kind: 'documents', title: 'Artifacts' },
    { ...fixed, id: 'activity', kind: 'activity', title: 'Activity' },
  ];
  if (standard || channelsEarned(channels))
    tabs.push({ ...fixed, id: CHANNELS_TAB_ID, kind: 'queue', title: 'Channels' });
  return tabs;
}

/** What the wall shows and does not draw itself. All of it can use `useRoom`; a tab without its pane is hidden. */
interface WallPanes {
  Activity?: ComponentType;
  Channels?: ComponentType;
  /** Above the cards. */
  WorkHeader?: ComponentType;
  /** A briefing or a clearance of the latest review, as a row under the open cards. */
  Deliverable?: ComponentType<DeliverableProps>;
}

export const wallPanes: WallPanes = {
  Activity: RoomActivityTab,
  Channels: RoomChannelsTab,
  Deliverable: ReviewDigest,
  // panes
};
