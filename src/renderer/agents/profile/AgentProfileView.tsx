/*
 * Shows one agent's profile: a header with export and sharing, and five tabs below it. The address
 * decides the tab, which comes in as a prop, and choosing a tab only rewrites the address. Room
 * membership is read once at the top and handed to the tabs that need it, while the performance
 * figures have a query of their own. The access tab only reads the agent; changes are made in the
 * editor under settings.
 */
import { Download, Share2 } from 'lucide-react';
import type { ReactNode } from 'react';
import { Link, useNavigate, useSearchParams } from 'react-router';
import { toast } from 'sonner';
import { useEntityShare } from '#renderer/sharing/ShareEntityDialog.tsx';
import { AddToTeamButton } from '#renderer/shell/identity/AddToTeamOffer.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { AgentAvatar } from '#renderer/ui/AgentAvatar.tsx';
import { Button } from '#renderer/ui/Button.tsx';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { PageGroup } from '#renderer/ui/Page.tsx';
import { optionsOf } from '#renderer/ui/Select.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { TabPanel, Tabs } from '#renderer/ui/Tabs.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { BUILT_IN_PERMISSIONS } from '#shared/agentVocabulary.ts';
import { SKILL_LABELS } from '#shared/packs/skillLabels.ts';
import { directChatPath, useMembership } from '../directChat.ts';
import { AgentEditor } from '../editor/AgentEditor.tsx';
import type { Agent } from '../editor/agentForm.ts';
import { RecentRuns } from '../editor/RecentRuns.tsx';
import { AgentStatus, Loading, ProfileUnavailable, TextLink } from '../parts.tsx';
import { AgentFigures } from '../usage/reportParts.tsx';
import { agentReportPath, useArmEnabled } from '../usage/usageRules.ts';
import { AgentProfileChannels, type MemberRoom } from './AgentProfileChannels.tsx';

/**
 * The keys are also the values of "?tab=" and of the panels below. Links elsewhere rely on them,
 * such as "?tab=runs" from the agent list, so a renamed key would open the overview instead.
 */
const TABS = optionsOf({
  overview: 'Overview',
  runs: 'Runs',
  channels: 'Channels',
  access: 'Access',
  settings: 'Settings',
});

/**
 * `tab` is passed on unchecked and may be null or any text.
 */
export function AgentProfileView({ agent, tab }: { agent: Agent; tab: string | null }) {
  const navigate = useNavigate();
  const [, setParams] = useSearchParams();
  const membership = useMembership(agent.workspaceId, agent.id);
  // Loading and failure both look like no rooms here. The channels tab gets the whole `membership`
  // instead, as it has to tell them apart.
  const rooms = membership.rooms ?? [];
  // An unknown tab falls back: "runs" stays "runs", while "billing" or null gives "overview".
  const current = TABS.find(({ value }) => value === tab)?.value ?? 'overview';
  // Sets the whole query, so other parameters in the address are dropped. Replacing the entry
  // means that Back leaves the profile and does not step through the tabs seen.
  const show = (chosen: string) => setParams({ tab: chosen }, { replace: true });
  // Shared by the overview and the channels tab, so both open the same chat.
  const talk = () => void navigate(directChatPath(agent.id));
  return (
    <>
      <AgentHeader agent={agent} />
      <Tabs label="About the agent" tabs={TABS} value={current} onValueChange={show}>
        <TabPanel value="overview">
          {agent.description && <p className="mt-4 max-w-176 whitespace-pre-line">{agent.description}</p>}
          <TalkElsewhere agent={agent} room={rooms[0]} onTalk={talk} />
          <AgentProfilePerformance workspaceId={agent.workspaceId} agentId={agent.id} />
        </TabPanel>
        <TabPanel value="runs">
          <RecentRuns agent={agent} />
        </TabPanel>
        <TabPanel value="channels">
          <AgentProfileChannels agent={agent} membership={membership} onTalk={talk} />
        </TabPanel>
        <TabPanel value="access">
          <AgentProfileAccess agent={agent} rooms={rooms} onEdit={() => show('settings')} />
        </TabPanel>
        {/* Hidden and not removed, so that a look at another tab costs no edits. */}
        <TabPanel value="settings" forceMount hidden={current !== 'settings'}>
          <AgentEditor agent={agent} />
        </TabPanel>
      </Tabs>
    </>
  );
}

/**
 * Stands apart from the tabs and is exported; `children` go under the role for whatever else a
 * caller wants to show there.
 */
export function AgentHeader({ agent, children }: { agent: Agent; children?: ReactNode }) {
  const { id, name, role } = agent;
  const { share, dialog: shareDialog } = useEntityShare();
  const exporting = api.agents.export.useMutation({
    // A cancelled export also arrives as a success, so it has to be sorted out here or the toast
    // would claim a file that was not written.
    onSuccess({ cancelled }) {
      if (!cancelled) toast.success('Agent exported');
    },
    onError: toastError,
  });
  return (
    <header className="mb-4 flex items-start gap-3">
      <AgentAvatar avatar={agent.avatar} name={name} size="lg" decorative />
      <div className="mr-auto grid min-w-0 gap-0.5">
        <div className="flex min-w-0 flex-wrap items-center gap-x-2">
          <h1 className="text-page wrap-anywhere">{name}</h1>
          <AgentStatus status={agent.status} />
        </div>
        {role && <p className="text-ink-2">{role}</p>}
        {children}
      </div>
      <Button pending={exporting.isPending} onClick={() => exporting.mutate({ id })}>
        <Download /> Export
      </Button>
      <Button onClick={() => share('agent', id, name)}>
        <Share2 /> Share
      </Button>
      {shareDialog}
    </header>
  );
}

/**
 * Offers one main way to the agent. With a room, that is a link to it, which works for an inactive
 * agent too; without one it is the direct chat, which is disabled unless the agent is active. The
 * caller passes the first room, so an agent in several rooms shows just that one.
 */
const TalkElsewhere = ({ agent, room, onTalk }: { agent: Agent; room?: MemberRoom; onTalk: () => void }) => (
  <Sheet className="mt-4 flex items-center gap-3 px-4 py-3">
    <span className="mr-auto min-w-0 wrap-anywhere">
      {room ? `Works in ${room.roomHandle}` : `Chat with ${agent.name} on Home.`}
    </span>
    {agent.status === 'active' && <AddToTeamButton agentId={agent.id} />}
    {room ? (
      <Link to={room.route} className={buttonStyles({ variant: 'accent' })}>
        Open room
      </Link>
    ) : (
      <Button variant="accent" disabled={agent.status !== 'active'} onClick={onTalk}>
        Open on Home
      </Button>
    )}
  </Sheet>
);

/**
 * The props are kept as one object because they are spread into the query as they are; a prop
 * added here would be sent along.
 */
function AgentProfilePerformance(of: { workspaceId: string; agentId: string }) {
  // Decides only about the link to the full report; the figures themselves are fetched and shown
  // either way.
  const hasReport = useArmEnabled();
  // A stale time of zero has the figures fetched again on each mount, with cached ones shown
  // meanwhile.
  const { data, isPending, refetch } = api.arm.agent.useQuery({ ...of, period: 'month' }, { staleTime: 0 });
  if (isPending) return <Loading>Loading performance…</Loading>;
  // Reached when the first read failed; the rest of the overview stays as it is.
  if (!data) return <ProfileUnavailable label="Performance" retry={refetch} />;
  return (
    <PageGroup title="This month">
      <p className="-mt-2 mb-2 text-ui text-ink-2">{data.range.label}</p>
      <AgentFigures report={data} note="Current month; the last week may be partial." />
      {hasReport && (
        <p className="mt-3 text-ui">
          <TextLink to={agentReportPath(of.agentId)}>Open the full report under Resources</TextLink>
        </p>
      )}
    </PageGroup>
  );
}

/**
 * One row of a description list. The children wrap, so a row can hold a single text or several
 * links.
 */
const Control = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="grid grid-cols-[10rem_1fr] gap-4 px-4 py-3">
    <dt className="font-semibold">{label}</dt>
    <dd className="flex flex-wrap gap-x-3 text-ink-2">{children}</dd>
  </div>
);

/**
 * A summary in words of what the agent is set to. An empty setting is written out as "no
 * restriction", so that a blank row is not mistaken for "nothing allowed".
 */
function AgentProfileAccess({
  agent,
  rooms,
  onEdit,
}: {
  agent: Agent;
  /**
   * Also empty while membership loads or after it failed; the row for rooms is then left out.
   */
  rooms: MemberRoom[];
  onEdit: () => void;
}) {
  // An id without a built-in label is shown as it is, so that no permission goes missing from the
  // list.
  const permissions = agent.permissions.map(
    (id) => BUILT_IN_PERMISSIONS.find((one) => one.id === id)?.label ?? id,
  );
  // The skills may be absent altogether; that reads the same as an empty list and gives the text
  // for no restriction. A key without a label shows as the key.
  const skills = (agent.enabledSkills ?? []).map((key) => SKILL_LABELS[key]?.label ?? key);
  return (
    <PageGroup title="Configured agent controls">
      <p className="-mt-2 mb-2 text-ui text-ink-2">
        Agent-level settings. Connections and program controls also apply.
      </p>
      <Sheet>
        <dl className="divide-y divide-line">
          <Control label="Plan approval">
            {agent.planApproval === 'require_approval'
              ? 'Require approval before executing a plan'
              : 'Automatic plan approval'}
          </Control>
          <Control label="Tool permissions">
            {permissions.join(', ') || 'No agent-specific allowlist restriction'}
          </Control>
          <Control label="MCP skills">{skills.join(', ') || 'No agent-specific skill restriction'}</Control>
          {rooms.length > 0 && (
            <Control label="Room controls">
              {rooms.map(({ programId, route, name }) => (
                <TextLink key={programId} to={`${route}?panel=advanced`}>
                  {name}
                </TextLink>
              ))}
            </Control>
          )}
        </dl>
      </Sheet>
      <div className="mt-3 flex items-center gap-4 text-ui">
        <Button onClick={onEdit}>Edit in Settings</Button>
        <TextLink to="/settings?section=connections">Manage connections</TextLink>
      </div>
    </PageGroup>
  );
}
