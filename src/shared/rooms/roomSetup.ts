import type { ProgramRoomOperationalPlan } from './operationalPlan.ts';
import type { ProgramRoomActivationResult, ProgramRoomProposal } from './proposal.ts';

/** A setup with the proposal and the plan of its current revision, also after activation. */
export interface ProgramRoomSetup {
  id: string;
  workspaceId: string;
  status: 'draft' | 'activated';
  currentRevision: number;
  originalIntent: string;
  activatedProgramId: string | null;
  activationResult: ProgramRoomActivationResult | null;
  proposal: ProgramRoomProposal;
  operationalPlan: ProgramRoomOperationalPlan;
  capabilityNotes: Record<string, unknown>;
  createdAt: string;
  updatedAt: string;
  activatedAt: string | null;
}

export type IntegrationAccess = 'read' | 'write';

export interface RoomReadinessItem {
  key: string;
  label: string;
  /** Null for what needs no account. */
  integrationId: string | null;
  required: boolean;
  requiredAccess: IntegrationAccess[];
  status: 'ready' | 'missing' | 'checking' | 'revoked' | 'unsupported';
  selectedConnectionId: string | null;
  selectedConnectionName: string | null;
  identityLabel: string | null;
  checkedAt: string | null;
  /** A sentence for the owner. */
  detail: string;
  /** Whether there is a check for its accounts. */
  canVerify: boolean;
  /** The accounts that the owner can choose from. */
  candidates: { id: string; name: string; connected: boolean }[];
}

export interface ProgramRoomSetupReadiness {
  /** Optional items never stand in the way. */
  ready: boolean;
  items: RoomReadinessItem[];
  setupId: string;
  setupRevision: number;
}

export interface ProgramSourceBinding {
  id: string;
  workspaceId: string;
  programId: string;
  sourceKey: string;
  connectionId: string;
  integrationId: string;
  verifiedAt: string | null;
  config: Record<string, unknown>;
  createdAt: string;
  updatedAt: string;
}

/** What the owner has declined or already seen in a room, by the key that sets it. */
export const ROOM_FIRST_USE_FLAGS = {
  gate: 'gateShown',
  receipt: 'receiptShown',
  welcome: 'welcomed',
  direvi: 'direviDeclined',
  workflowDoor: 'workflowDoorDismissed',
  goal: 'goalDeclined',
  source: 'sourceDeclined',
  priorities: 'prioritiesDeclined',
  checks: 'checksDeclined',
} as const;
export type RoomFirstUseKey = keyof typeof ROOM_FIRST_USE_FLAGS;
export type RoomFirstUse = Record<(typeof ROOM_FIRST_USE_FLAGS)[RoomFirstUseKey], boolean> & {
  /** The state of the source when it was declined. */
  sourceDeclinedSnapshot?: string;
};

export interface RoomSetupStep {
  step: 'web_access' | 'pack_input' | 'source' | 'goal' | 'priorities';
  applies: boolean;
  resolved: boolean;
  declined: boolean;
  webAccess?: { responsibilityId: string; title: string; reason: string; proposedAt: string };
  packInput?: { packId: string; inputName: string; question: string; placeholder: string; saveLabel: string };
  sourceLabel?: string;
}
