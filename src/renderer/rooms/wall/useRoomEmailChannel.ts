/*
 * Asks one of two status queries, depending on whether the program owns the RFP pipeline, and
 * reduces the answer to a single channel value. Both hooks run on each render, as React requires,
 * and their enabled flags decide which one fetches.
 */
import { api } from '#renderer/shell/procedures/index.ts';
import { programOwnsRfpPipeline, type ProgramDefinition } from '#shared/rooms/index.ts';
import type { RoomEmailChannel } from './wallTabs.ts';

/** Whoever has just switched a channel on waits to see its mail read. */
const POLL_MS = { idle: 30_000, beforeFirstCheck: 1000 };

/** How mail reaches a room; undefined while that is being read. */
export function useRoomEmailChannel(
  program: Pick<ProgramDefinition, 'id'> | undefined,
  workspaceId: string,
  enabled = true,
): RoomEmailChannel | undefined {
  const programId = program?.id ?? '';
  const takesIntake = enabled && program !== undefined && !programOwnsRfpPipeline(programId);
  const { data, isLoading } = api.programs.emailIntakeStatus.useQuery(
    { workspaceId, programId },
    {
      enabled: takesIntake,
      refetchInterval({ state }) {
        const channel = state.data?.channel;
        // A channel that is on but has never synced is asked about each second, and any other
        // state every 30 seconds.
        return POLL_MS[channel?.enabled && !channel.lastSyncAt ? 'beforeFirstCheck' : 'idle'];
      },
    },
  );
  const hasPilot = enabled && programOwnsRfpPipeline(programId);
  const pilot = api.rfp.emailPilotStatus.useQuery({ workspaceId }, { enabled: hasPilot });
  if (hasPilot) return pilot.isLoading ? undefined : { kind: 'rfp_pilot', setUp: Boolean(pilot.data?.pilot) };
  // Undefined means still loading. If loading ends without data, the result below is
  // 'unavailable'.
  if (takesIntake && isLoading) return undefined;
  return takesIntake && data?.supported
    ? { kind: 'expense_intake', setUp: Boolean(data.channel) }
    : { kind: 'unavailable' };
}
