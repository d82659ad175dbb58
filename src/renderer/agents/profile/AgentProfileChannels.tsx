/*
 * Draws the channels through which an agent can be reached: its direct chat, the expense email of
 * each room it belongs to, and the RFP email pilot. Membership comes in from the caller, while
 * each email row runs its own query, so one that fails or is slow leaves the others usable. A row
 * tells whether its channel is set up, which agent it is bound to and when it last synced, and
 * links to the room's own screen, as nothing is configured here.
 */
import type { ReactNode } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { PageGroup } from '#renderer/ui/Page.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { dateAndTime } from '#renderer/ui/dateAndTime.ts';
import type { Agent } from '../editor/agentForm.ts';
import { Loading, ProfileUnavailable, TextLink } from '../parts.tsx';

export interface MemberRoom {
  programId: string;
  name: string;
  /**
   * A path without a query string, since the links here append "?wall=" to it.
   */
  route: string;
  roomHandle: string;
}

interface ChannelsProps {
  agent: Pick<Agent, 'id' | 'workspaceId' | 'name' | 'status'>;
  /**
   * `rooms` is undefined until it has been read. An error is looked at first, so rooms from an
   * earlier read are not listed while `isError` is set.
   */
  membership: { rooms: MemberRoom[] | undefined; isError: boolean; retry: () => unknown };
  onTalk: () => void;
}
/**
 * Just the agent fields that the rows need.
 */
type Profiled = ChannelsProps['agent'];

/**
 * Failed, loading, filled and empty membership each draw something different. The pilot row stands
 * outside those checks, because an agent can be bound to the pilot without a known room.
 */
export function AgentProfileChannels({
  agent,
  membership: { rooms, isError, retry },
  onTalk,
}: ChannelsProps) {
  return (
    <PageGroup title="Where this agent works">
      <p className="-mt-2 mb-2 text-ui text-ink-2">
        Your direct conversation and program email channels. Room membership does not imply a channel is bound
        to this agent.
      </p>
      <Sheet className="divide-y divide-line text-ui">
        <div className="flex items-center justify-between gap-3 px-4 py-3">
          <div>
            <h3 className="text-title">Direct chat</h3>
            <p className="text-ink-2">
              Private conversation with {agent.name}, shared with the Team entry point.
            </p>
          </div>
          <Button disabled={agent.status !== 'active'} onClick={onTalk}>
            Open conversation
          </Button>
        </div>
        {isError && <ProfileUnavailable label="Room channels" retry={retry} />}
        {!isError && !rooms && <Loading>Loading program channels…</Loading>}
        {!isError && rooms?.map((room) => <ExpenseChannel key={room.programId} agent={agent} room={room} />)}
        <RfpPilot agent={agent} room={rooms?.find(({ programId }) => programId === 'rfp')} />
        {!isError && rooms?.length === 0 && (
          <p className="px-4 py-3 text-ink-2">
            This agent is not a member of a room. Configure program channels in the room that owns them.
          </p>
        )}
      </Sheet>
      <p className="mt-3 text-small text-ink-2">
        Email configuration, approvals, and connection management stay in their existing program screens.
      </p>
    </PageGroup>
  );
}

const Channel = ({
  title,
  of,
  children,
}: {
  title: string;
  /**
   * Null means that no channel exists and shows "Not configured"; an object with `enabled` false
   * shows "Disabled".
   */
  of: { enabled: boolean } | null;
  children: ReactNode;
}) => (
  <div className="grid justify-items-start gap-1 px-4 py-3 text-ink-2">
    <div className="flex items-center gap-2">
      <h3 className="text-title text-ink">{title}</h3>
      <Pill tone={of?.enabled ? 'done' : 'neutral'}>
        {of ? (of.enabled ? 'Enabled' : 'Disabled') : 'Not configured'}
      </Pill>
    </div>
    {children}
  </div>
);

/**
 * One component for each room, so that each has its own query, loading line and retry.
 */
function ExpenseChannel({ agent, room: { programId, name, route } }: { agent: Profiled; room: MemberRoom }) {
  const { workspaceId } = agent;
  const { data, isPending, refetch } = api.programs.emailIntakeStatus.useQuery({ workspaceId, programId });
  if (isPending) return <Loading>{`Loading ${name} email…`}</Loading>;
  // No data after pending means that the first read failed. If a later refetch fails, the data
  // already there stays on screen.
  if (!data) return <ProfileUnavailable label={`${name} email`} retry={refetch} />;
  const { supported, channel } = data;
  // Either one is enough for a row: a channel that exists shows even where `supported` is false,
  // and a supported room without a channel shows as not configured.
  if (!supported && !channel) return null;
  return (
    <Channel title={`${name} · Expense email`} of={channel}>
      {channel && (
        <>
          <p>{channel.intakeAddress || channel.account}</p>
          <Binding workspaceId={workspaceId} boundId={channel.agentId} agentId={agent.id} />
          <SyncStatus time={channel.lastSyncAt} error={channel.error} />
        </>
      )}
      <TextLink to={`${route}?wall=channels`}>Manage in {name}</TextLink>
    </Channel>
  );
}

const BOUND_HERE = 'Bound to this agent';
const boundTo = (name: string) => `Bound to ${name}. This agent is a crew member.`;

/**
 * Tells three cases apart: no binding, bound to this agent, and bound to another one, whose name
 * has to be fetched.
 */
function Binding({
  workspaceId,
  boundId,
  agentId,
}: {
  workspaceId: string;
  boundId: string | null;
  agentId: string;
}) {
  // The hook has to run on every render, so `enabled` holds the request back when nothing is bound
  // or the agent is this one. The substitute id is therefore not sent.
  const other = api.agents.getById.useQuery(
    { workspaceId, id: boundId ?? '' },
    { enabled: Boolean(boundId) && boundId !== agentId },
  );
  if (!boundId) return <p>Binding not recorded</p>;
  if (boundId === agentId) return <p>{BOUND_HERE}</p>;
  // A disabled query also counts as pending, which is why the two returns above come first. By
  // here a request has really been made, and pending means that it is under way.
  const unnamed = other.isPending ? 'another agent (loading…)' : 'another agent (name unavailable)';
  return <p>{boundTo(other.data?.name ?? unnamed)}</p>;
}

function RfpPilot({ agent, room }: { agent: Profiled; room: MemberRoom | undefined }) {
  const { data, isPending, refetch } = api.rfp.emailPilotStatus.useQuery({
    workspaceId: agent.workspaceId,
  });
  if (isPending) return <Loading>Loading email pilot…</Loading>;
  const boundId = data?.pilot?.config.agentId;
  // Hides the row from an agent that is neither in the room nor bound to the pilot. It comes
  // before the error check, so a schema error does not appear on unrelated profiles. It also means
  // that an agent not bound to the pilot gets further only with a room, or without data.
  if (data && !room && boundId !== agent.id) return null;
  if (!data || data.schemaError) return <ProfileUnavailable label="RFP email" retry={refetch} />;
  const { pilot, agents } = data;
  // The name comes with the pilot's own answer, so no second query is needed; an id missing from
  // that list falls back to general words.
  const name = agents.find(({ id }) => id === boundId)?.name ?? 'another agent';
  return (
    <Channel title="RFP email pilot" of={pilot}>
      {pilot && (
        <>
          <p>{boundId === agent.id ? BOUND_HERE : boundTo(name)}</p>
          <p>{pilot.verified ? 'Email verified' : 'Email not verified'}</p>
          <SyncStatus time={pilot.lastSync} error={pilot.error} />
        </>
      )}
      <TextLink to={`${room?.route ?? '/programs/rfp'}?wall=email`}>Manage in RFP</TextLink>
    </Channel>
  );
}

/**
 * Time and error are independent: a failed sync may still show when the last one took place.
 */
const SyncStatus = ({ time, error }: { time: string | null; error: string | null }) => (
  <>
    <p>Last sync: {time ? dateAndTime(time) : 'Not recorded'}</p>
    {error && (
      <p role="alert" className="text-failed-ink">
        {error}
      </p>
    )}
  </>
);
