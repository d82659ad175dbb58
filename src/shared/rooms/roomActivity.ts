import { z } from 'zod';
import type { RunStatus } from '../schemas/runStatus.ts';

export const roomActivityFilterSchema = z.enum([
  'all',
  'active',
  'waiting',
  'in_progress',
  'needs_attention',
  'history',
]);
export type RoomActivityFilter = z.infer<typeof roomActivityFilterSchema>;

/** The last row of a page, with the room and the filter that it was read with. */
export const roomActivityCursorSchema = z.object({
  roomId: z.string(),
  filter: roomActivityFilterSchema,
  at: z.string(),
  id: z.string(),
});
export type RoomActivityCursor = z.infer<typeof roomActivityCursorSchema>;

export const ROOM_BACKGROUND_ACTIONS = [
  'review_source',
  'continue_draft',
  'review_priorities',
  'prepare_document',
] as const;
export type RoomBackgroundAction = (typeof ROOM_BACKGROUND_ACTIONS)[number];

/** One piece of a room's work, whatever started it. */
export interface RoomActivityItem {
  /** `run:<id>`, or `claim:<id>` while a job's firing has no run. */
  id: string;
  source: 'request' | 'claim' | 'legacy';
  runId: string | null;
  requestId: string | null;
  claimId: string | null;
  responsibilityId: string | null;
  at: string;
  endedAt: string | null;
  rawStatus: RunStatus | 'claimed';
  /** "Queued", "Working", "Needs you", "Done" and so on. */
  status: string;
  title: string;
  summary: string;
  background: boolean;
  action: RoomBackgroundAction | null;
  /** What set it off: "manual", "room_message", "schedule", "room_background" and so on. */
  triggerKind: string | null;
  agentId: string | null;
  /** The face under which the room shows that agent. */
  agentName: string | null;
  costUsd: number;
}

export interface RoomActivityPage {
  items: RoomActivityItem[];
  nextCursor: RoomActivityCursor | null;
}

export interface UpcomingRoomActivity {
  id: string;
  title: string;
  at: string;
  kind: 'Responsibility' | 'Workflow';
}
