/*
 * Shows the page for the agent id in the address, or hands over to NewAgent when the id is missing
 * or says new. For a stored agent two queries run side by side, the profile setting and the agent
 * itself. Their answers decide between an error, loading, not found, the profile view and the
 * plain editor with its recent runs.
 */
import { lazy, Suspense } from 'react';
import { useParams, useSearchParams } from 'react-router';
import { BackLink } from '#renderer/playbooks/PlaybooksLayout.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { useSetPageContext } from '#renderer/shell/useSetPageContext.ts';
import { Page, PageHeading } from '#renderer/ui/Page.tsx';
import { isSystemAgentId } from '#shared/schemas/systemAgents.ts';
import { AgentEditor } from './editor/AgentEditor.tsx';
import { RecentRuns } from './editor/RecentRuns.tsx';
import { Loading, ProfileUnavailable, TextLink } from './parts.tsx';
import { AgentHeader, AgentProfileView } from './profile/AgentProfileView.tsx';
import { AgentArmSummaryLine } from './usage/summaryLines.tsx';

// It brings the whole chat with it.
const NewAgent = lazy(async () => ({ default: (await import('./planning/NewAgent.tsx')).NewAgent }));

export function AgentRouteInWorkspace() {
  const workspaceId = useActiveProjectId();
  const { id = 'new' } = useParams();
  useSetPageContext('agents', 'agent', id === 'new' ? null : id);
  if (id === 'new') {
    return (
      <Suspense>
        <NewAgent key={workspaceId} workspaceId={workspaceId} />
      </Suspense>
    );
  }
  // The key holds workspace and id, so another agent mounts afresh and takes over no state from
  // the one before.
  return (
    <Page measure="details" strip={<BackLink to="/agents">Agents</BackLink>}>
      <StoredAgent key={`${workspaceId}/${id}`} workspaceId={workspaceId} id={id} />
    </Page>
  );
}

function StoredAgent({ workspaceId, id }: { workspaceId: string; id: string }) {
  const [params] = useSearchParams();
  const profiles = api.settings.getAgentProfilesEnabled.useQuery({ workspaceId });
  // A cached agent is shown at once but counts as stale, so each mount fetches it again.
  const {
    data: agent,
    isError,
    refetch,
  } = api.agents.getById.useQuery({ workspaceId, id }, { staleTime: 0 });
  // An error counts only while there is no data. A failed refetch leaves the page standing on what
  // it already has.
  if (profiles.data === undefined && profiles.isError) {
    return <ProfileUnavailable label="Agent profile" retry={profiles.refetch} />;
  }
  if (agent === undefined && isError) return <ProfileUnavailable label="Agent" retry={refetch} />;
  if (profiles.data === undefined || agent === undefined) return <Loading>Loading agent…</Loading>;
  // Null is the answer that there is no such agent, while undefined means no answer yet. System
  // agents get the same page even if the query finds them.
  if (agent === null || isSystemAgentId(id)) {
    return (
      <>
        <PageHeading title="Agent not found" subtitle="This agent is not available in this workspace." />
        <TextLink to="/agents">Back to agents</TextLink>
      </>
    );
  }
  if (profiles.data) return <AgentProfileView agent={agent} tab={params.get('tab')} />;
  return (
    <>
      <AgentHeader agent={agent}>
        <AgentArmSummaryLine workspaceId={workspaceId} agentId={id} />
      </AgentHeader>
      <AgentEditor agent={agent} />
      <RecentRuns agent={agent} />
    </>
  );
}
