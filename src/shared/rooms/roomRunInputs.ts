import type { RoomWorkBinding } from '../schemas/roomWorkBinding.ts';
import type { ProgramRoomRequestKind, RoomRequiredReview, RoomSetupEvent } from './roomRequest.ts';
import type { SourceHit } from './roomBackground.ts';

export interface RoomRecordTarget {
  kind: 'record';
  id: string;
  revision: number;
  title: string;
}

/** The button that a run was started with. */
export interface RoomCardActionStamp {
  /** Null for a typed instruction, like `key`. */
  setId: string | null;
  key: string | null;
  label: string;
  origin: 'generator' | 'owner';
}

/** What a background check or goal work was started with. */
export interface RoomBackgroundAdmission {
  revision: number | string;
  hookId?: string | null;
  allowedTools: string[];
  manualCheck?: boolean;
  isMadeUp?: boolean;
  action?: string;
  nextActionId?: string;
  goalPhase?: string;
  goalTaskId?: string;
  goalEvidenceFingerprint?: string;
}

/** Everything that changes a request's work. A retry must bring the same, compared as JSON text. */
export interface RoomAdmission {
  version: 1;
  objective: string;
  agentId: string | null;
  modelOverride: string | null;
  kind: ProgramRoomRequestKind;
  contextRefs: { type: string; id: string }[];
  target: Omit<RoomRecordTarget, 'title'> | null;
  artifactTarget: { id: string; revision: string } | null;
  requiredReview?: RoomRequiredReview;
  cardAnswers?: true;
  cardAction?: RoomCardActionStamp;
  displayText?: string;
  setupEvent?: RoomSetupEvent;
  background?: RoomBackgroundAdmission;
}

/** A reply of the owner that waits on a run. */
export interface RoomFollowup {
  clientRequestId: string;
  content: string;
  at: string;
  /** The version of the card's source item when the reply was written. */
  sourceRevision?: string;
  /** "recorded": the card's run has read it. "continued": it has become a request of its own. */
  state: 'queued' | 'recorded' | 'applied' | 'needs_attention' | 'continued';
  admission?: RoomAdmission;
}

/** The keys of a run's inputs that make it a room's run. Only the main process writes them. */
export interface RoomRunInputs {
  roomId?: string;
  roomProgramId?: string;
  roomRequestId?: string;
  roomRequestKind?: ProgramRoomRequestKind;
  contextRefs?: { type: string; id: string }[];
  roomAdmission?: RoomAdmission;
  roomRequiredReview?: RoomRequiredReview;
  /** The card that the run may update. */
  roomResultUpdate?: { id: string; revision: number };
  /** What the owner's submission saved on the card, with the revision that it answered. */
  roomResultAnswer?: { id: string; revision: number; values: Record<string, string> };
  /** What `record_room_answers` saved in this run. */
  roomResultAnswers?: { id: string; revision: number; values: Record<string, string> }[];
  roomTarget?: RoomRecordTarget;
  roomArtifactTarget?: { id: string; revision: string; title: string };
  /** The document that the run has published last; listings read no traces. */
  roomPublishedArtifactId?: string;
  roomDisplayText?: string;
  roomCardAction?: RoomCardActionStamp;
  roomCardActionOutcome?: {
    outcome: 'done' | 'not_done';
    summary?: string;
    completedCard?: true;
    finishedAt?: string;
  };
  roomCardAnswers?: boolean;
  roomSetupEvent?: RoomSetupEvent;
  roomBackground?: RoomBackgroundAdmission;
  /** The new mail that a background check has found for this run to review. */
  roomSourceHits?: SourceHit[];
  roomPendingFollowups?: RoomFollowup[];
  /** The run on which this request waited as a reply. */
  roomFollowupParentRunId?: string;
  /** Read with `historySnapshotSchema`. */
  roomHistorySnapshot?: unknown;
  roomBudgetPause?: { remainingCredits?: number | null; neededCredits?: number };
  roomWorkRole?: 'case' | 'expense_commit';
  roomWorkBinding?: RoomWorkBinding;
  /** The card and the import that a commit run carries. */
  expenseResultId?: string;
  expenseActionId?: string;
  /** For the reading of an expense: what is to be put right, and who has said so. */
  expenseCorrection?: string;
  expenseAnsweredBy?: string;
  roomCaseExplicitContinue?: boolean;
  roomResponsibilityId?: string;
  roomResponsibilityAllowedTools?: string[];
  roomAdmissionPending?: boolean;
}

/** Their names, each once: whoever else gives inputs to a run must not use them. */
export const ROOM_RUN_INPUTS: Readonly<Record<keyof RoomRunInputs, true>> = {
  roomId: true,
  roomProgramId: true,
  roomRequestId: true,
  roomRequestKind: true,
  contextRefs: true,
  roomAdmission: true,
  roomRequiredReview: true,
  roomResultUpdate: true,
  roomResultAnswer: true,
  roomResultAnswers: true,
  roomTarget: true,
  roomArtifactTarget: true,
  roomPublishedArtifactId: true,
  roomDisplayText: true,
  roomCardAction: true,
  roomCardActionOutcome: true,
  roomCardAnswers: true,
  roomSetupEvent: true,
  roomBackground: true,
  roomSourceHits: true,
  roomPendingFollowups: true,
  roomFollowupParentRunId: true,
  roomHistorySnapshot: true,
  roomBudgetPause: true,
  roomWorkRole: true,
  roomWorkBinding: true,
  expenseResultId: true,
  expenseActionId: true,
  expenseCorrection: true,
  expenseAnsweredBy: true,
  roomCaseExplicitContinue: true,
  roomResponsibilityId: true,
  roomResponsibilityAllowedTools: true,
  roomAdmissionPending: true,
};

/** The room took up a card by itself, or posts what was approved there: what came of it stands on that card, and nowhere else. */
export const isToldByCard = ({ roomWorkRole, roomCaseExplicitContinue }: RoomRunInputs): boolean =>
  roomWorkRole === 'expense_commit' || (roomWorkRole === 'case' && !roomCaseExplicitContinue);

export const roomInputsOf = (run: { inputs: object }): RoomRunInputs => run.inputs;

export function pendingFollowupsOf(run: { inputs: object }): RoomFollowup[] {
  const { roomPendingFollowups } = roomInputsOf(run);
  return Array.isArray(roomPendingFollowups) ? roomPendingFollowups : [];
}
