import type { FeedBand, FeedCategory, FeedItemContent, ResolvedFeedAction } from '../feed/index.ts';
import type { SourceLink } from '../schemas/sourceLink.ts';
import type { ProgramWorkProjection } from './programWork.ts';

/** A card of the feed as the window gets it. */
export interface HomeFeedItem {
  id: string;
  workspaceId: string;
  runId: string | null;
  playbookId: string | null;
  /** Its workflow has a schedule. */
  isScheduled: boolean;
  topic: string;
  category: FeedCategory | null;
  headline: string;
  teaser: string;
  lede: string | null;
  narrative: string[];
  highlights: string[];
  recommendation: string | null;
  keyFacts: FeedItemContent['keyFacts'];
  sources: unknown[];
  /** Its buttons: only what can be done with it. */
  actions: ResolvedFeedAction[];
  kind: FeedItemContent['kind'];
  severity: 'info' | 'warning' | 'critical' | null;
  importance: number;
  feedback: 'more' | 'less' | null;
  /** Why it is shown, in a sentence. */
  whyReason: string | null;
  recordScope: string | null;
  previews: { title: string; meta?: string; url?: string }[];
  sourceRef: SourceLink | null;
  recordType: string | null;
  /** Null for a program's review, which may run to megabytes: `programWork` stands in for it. */
  payload: Record<string, unknown> | null;
  /** What Home shows of a program's review. Absent for any other card, and where the review can't be read. */
  programWork?: ProgramWorkProjection[];
  dedupKey: string | null;
  openedAt: string | null;
  actedAt: string | null;
  createdAt: string;
  /** The ranking's score, or its writer's importance until it has one. */
  effectiveScore: number;
  band: FeedBand;
  /** How many cards its run gave. */
  runSiblingCount: number;
  /** By which the owner removes or snoozes it on Home. Of a program's review, each projection has a key of its own. */
  homeKey: string;
  /** Set where a program's review was expanded into its parts. */
  programWorkProjection?: ProgramWorkProjection;
}

export interface FeedPage {
  items: HomeFeedItem[];
  /** How many the query matches, on all pages. */
  total: number;
  hasMore: boolean;
}

export const FEED_LIST_MAX_LIMIT = 200;
