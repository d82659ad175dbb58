/** One part of a program's review, as a card of Home. */
export interface ProgramWorkProjection {
  workSessionId: string;
  programId: string;
  /** The deliverable's id, or the session's while it has none. */
  canonicalCardId: string;
  /** The room card of an action. */
  resultId: string | null;
  kind: 'action' | 'briefing' | 'clearance' | 'review';
  status: string;
  title: string;
  summary: string;
  sourceLabel: string;
  memberCount: number;
  actionLabel: string;
  href: string;
  /** Null for the card of a review that has no deliverables yet. */
  revision: number | null;
  sourceRank: number;
  homeScore: number;
  critical: boolean;
}
