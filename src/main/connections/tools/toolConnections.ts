import { connections, getDb } from '#main/db/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import type { BridgeState } from '../bridge/bridgeState.ts';

/** What the owner settled for a connection's tools. */
export interface ToolConnection {
  id: string;
  name: string;
  /** What it is for, in the owner's words. */
  description: string;
  workspaceId: string;
  skill: string;
  activationMode: string;
  /** Bare names. */
  disabledTools: ReadonlySet<string>;
  config: ConnectionConfig;
}

/** All stored connections, in the store's order, with what stands for values that are missing. */
export function readToolConnections(): ToolConnection[] {
  const { id, name, description, workspaceId, skill, activationMode, disabledTools, config } = connections;
  return getDb()
    .select({ id, name, description, workspaceId, skill, activationMode, disabledTools, config })
    .from(connections)
    .all()
    .map((row) => ({
      ...row,
      skill: row.skill ?? 'custom',
      activationMode: row.activationMode ?? 'when_relevant',
      disabledTools: new Set(row.disabledTools),
    }));
}

/** Those with a live client whose service answers; with skills given, only connections of these. */
export const usableConnections = (
  state: BridgeState,
  allowedSkills: readonly string[] = [],
): ToolConnection[] =>
  readToolConnections().filter(
    ({ id, skill }) =>
      state.clients.has(id) &&
      !state.serviceDegradedSince.has(id) &&
      (allowedSkills.length === 0 || allowedSkills.includes(skill)),
  );
