import { laterApi, type Offered, type Query } from '#renderer/shell/procedures/laterApi.ts';

export interface MemberRoom {
  programId: string;
  name: string;
  route: string;
  roomHandle: string;
}

interface ExpenseChannel {
  enabled: boolean;
  intakeAddress: string | null;
  account: string;
  agentId: string | null;
  lastSyncAt: string | null;
  error: string | null;
}

interface EmailPilot {
  config: { agentId: string };
  enabled: boolean;
  verified: boolean;
  lastSync: string | null;
  error: string | null;
}

// A type, because a router's groups must fit an index signature.
// eslint-disable-next-line typescript/consistent-type-definitions
type LaterProcedures = {
  programs: {
    directAgentMembership: Query<{ workspaceId: string; agentId: string }, { programs: MemberRoom[] }>;
    emailIntakeStatus: Query<
      { workspaceId: string; programId: string },
      { supported: boolean; channel: ExpenseChannel | null }
    >;
  };
  rfp: {
    emailPilotStatus: Query<
      { workspaceId: string },
      { pilot: EmailPilot | null; agents: { id: string; name: string }[]; schemaError: string | null }
    >;
  };
};

/** What an agent's profile shows of rooms. A group that is there moves to `api`. */
export const later = laterApi<LaterProcedures>();

export const offered: Readonly<Record<keyof LaterProcedures, boolean>> = {
  programs: false,
  rfp: false,
} satisfies Offered<LaterProcedures>;
