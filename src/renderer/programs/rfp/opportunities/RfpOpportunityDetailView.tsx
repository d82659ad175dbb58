import { Telescope } from 'lucide-react';
import { useNavigate, useParams } from 'react-router';
import { formatFieldValue } from '#renderer/cards/formatFieldValue.ts';
import { ExternalLink } from '#renderer/chat/results/ExternalLink.tsx';
import { BackLink } from '#renderer/playbooks/PlaybooksLayout.tsx';
import { localTime, Problem, Warning } from '#renderer/rooms/details/paneParts.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Page, PageGroup, PageHeading } from '#renderer/ui/Page.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { StatusPill } from '#renderer/ui/StatusPill.tsx';
import { textOf } from '#shared/isRecord.ts';
import { unseenAmendment } from '#shared/rfp/index.ts';
import { useBriefExport } from './Brief.tsx';
import {
  OPPORTUNITIES,
  opportunitySubline,
  RFP_ROOM,
  STAGE_STATUS,
  type Opportunity,
} from './opportunityWords.ts';
import { RfpItemActions } from './RfpItemActions.tsx';
import { RfpItemBody } from './RfpItemBody.tsx';
import { useOpportunityActions, useOpportunityList, useProposalStates } from './useOpportunities.ts';

const SUPPORTS = {
  product: 'What is wanted',
  eligibility: 'Who may bid',
  identity: 'Which notice it is',
  status: 'That it is open',
  deadline: 'The deadline',
};

const REQUIREMENT_STATES = {
  satisfied: { label: 'Met', tone: 'done' },
  partial: { label: 'To confirm', tone: 'needs' },
  unknown: { label: 'Unknown', tone: 'neutral' },
} as const;

export function RfpOpportunityDetailView() {
  const { id } = useParams();
  const list = useOpportunityList();
  const opportunity = list.data?.find((one) => one.id === id);
  function content() {
    if (opportunity) return <OpportunityDetails key={id} opportunity={opportunity} />;
    if (list.error) {
      const retry = () => void list.refetch();
      return (
        <ErrorState title="The opportunity could not be read" text={list.error.message} onRetry={retry} />
      );
    }
    if (!list.isFetchedAfterMount) return <LoadingRows rows={3} />;
    const text = 'It belongs to another workspace, or it was removed.';
    return <EmptyState icon={Telescope} title="This opportunity is not here" text={text} />;
  }
  const strip = (
    <>
      <BackLink to={OPPORTUNITIES}>Opportunities</BackLink>
      {opportunity && <StatusPill {...STAGE_STATUS[opportunity.stage]} />}
    </>
  );
  return (
    <Page strip={strip} className="max-w-264">
      {content()}
    </Page>
  );
}

function OpportunityDetails({ opportunity }: { opportunity: Opportunity }) {
  const { id, title, payload } = opportunity;
  const workspaceId = useActiveProjectId();
  const navigate = useNavigate();
  const proposal = useProposalStates()(opportunity);
  const menuItems = useBriefExport()(id);
  const actions = useOpportunityActions({
    origin: 'opportunity_page',
    draftNote: 'Follow progress in the room’s Activity tab.',
    onDraftStarted: () => void navigate(`${RFP_ROOM}?wall=activity`),
  });
  const amendment = unseenAmendment(payload);
  return (
    <>
      <PageHeading
        title={<span className="wrap-anywhere">{title}</span>}
        subtitle={opportunitySubline(opportunity)}
      />
      <div className="mb-4 empty:hidden">
        <RfpItemActions {...{ opportunity, proposal, actions, menuItems }} />
      </div>
      <div className="grid items-start gap-x-7 gap-y-5 wide:grid-cols-[minmax(0,1fr)_17rem]">
        <div className="min-w-0">
          <Sheet className="space-y-3 p-4 text-ui">
            {amendment && (
              <Warning
                action={
                  <Button size="sm" onClick={() => actions.acknowledgeAmendment(id)}>
                    Got it
                  </Button>
                }
              >
                {amendment}
              </Warning>
            )}
            <RfpItemBody {...{ opportunity, proposal }} />
          </Sheet>
          <Citations workspaceId={workspaceId} opportunity={opportunity} />
          <Requirements workspaceId={workspaceId} opportunityId={id} />
        </div>
        <Facts opportunity={opportunity} />
      </div>
    </>
  );
}

function Citations({ workspaceId, opportunity }: { workspaceId: string; opportunity: Opportunity }) {
  const { data = [], error } = api.rfp.opportunityCitations.useQuery({ workspaceId, id: opportunity.id });
  const rationale = textOf(opportunity.payload.rationale);
  if (!rationale && data.length === 0 && !error) return null;
  return (
    <PageGroup title="Why it was picked" aria-label="Why it was picked">
      <Sheet className="divide-y divide-line text-ui wrap-anywhere *:px-4 *:py-3">
        {rationale && <p>{rationale}</p>}
        <Problem of={error} />
        {data.map(({ text, supports, url, isNotice }) => (
          <figure key={`${url} ${text}`} className="space-y-1.5">
            <p className="kind">{supports.map((claim) => SUPPORTS[claim]).join(' · ')}</p>
            <blockquote className="max-w-176 border-l-2 border-line-2 pl-3 font-serif whitespace-pre-line">
              {text}
            </blockquote>
            <figcaption className="truncate text-small text-ink-3">
              {isNotice ? 'From the notice' : 'From the listing'}
              {url && ': '}
              {url && <ExternalLink url={url}>{url}</ExternalLink>}
            </figcaption>
          </figure>
        ))}
      </Sheet>
    </PageGroup>
  );
}

/** How the opportunity stands against the company's own facts; nothing is asked while that is switched off. */
function useQualification(workspaceId: string, opportunityId: string) {
  const enabled = api.settings.getStateFirstQualificationEnabled.useQuery().data === true;
  return api.rfp.qualification.useQuery({ workspaceId, opportunityId }, { enabled, staleTime: 0 }).data;
}

function Requirements(key: { workspaceId: string; opportunityId: string }) {
  const utils = api.useUtils();
  const requirements = useQualification(key.workspaceId, key.opportunityId)?.requirements;
  const mine = api.rfp.mineRequirements.useMutation({
    onSuccess: () => utils.rfp.qualification.invalidate(key),
  });
  if (!requirements) return null;
  const again = requirements.length > 0;
  const read = (
    <Button size="sm" pending={mine.isPending} onClick={() => mine.mutate({ ...key, again })}>
      {again ? 'Read again' : 'Read the documents'}
    </Button>
  );
  return (
    <PageGroup title="Requirements" count={requirements.length || undefined} actions={read}>
      <Sheet className="divide-y divide-line text-ui wrap-anywhere *:px-4 *:py-2.5">
        <Problem of={mine.error} />
        {!again && (
          <p role="status" className="text-ink-2">
            {mine.isSuccess
              ? 'No requirements were found in the documents that Tavrin could read. Check the notice yourself.'
              : 'What the buyer demands appears here, each with whether your company facts meet it.'}
          </p>
        )}
        {requirements.map(({ requirement: { text, mandatory }, derived }) => (
          <div key={text} className="flex items-start gap-3">
            <p className="min-w-0 flex-1">
              {text} {!mandatory && <span className="text-ink-3">(optional)</span>}
            </p>
            <Pill tone={REQUIREMENT_STATES[derived].tone}>{REQUIREMENT_STATES[derived].label}</Pill>
          </div>
        ))}
      </Sheet>
    </PageGroup>
  );
}

function Facts({
  opportunity: { agency, estimatedValue, payload, createdAt },
}: {
  opportunity: Opportunity;
}) {
  const facts = Object.entries({
    Buyer: agency,
    Solicitation: formatFieldValue(payload.solicitationNumber),
    'Estimated value': formatFieldValue(estimatedValue, 'currency'),
    Location: formatFieldValue(payload.locations),
    'Set-aside': formatFieldValue(payload.setAside),
    NAICS: formatFieldValue(payload.naicsCodes),
    Posted: formatFieldValue(payload.postedDate, 'date'),
    Found: localTime(createdAt),
  }).filter(([, value]) => value);
  return (
    <dl className="grid grid-cols-[auto_minmax(0,1fr)] gap-x-4 gap-y-2 text-ui">
      {facts.map(([name, value]) => (
        <div key={name} className="contents">
          <dt className="text-ink-3">{name}</dt>
          <dd className="wrap-anywhere">{value}</dd>
        </div>
      ))}
    </dl>
  );
}
