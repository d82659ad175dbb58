import { ExternalLink } from '#renderer/chat/results/ExternalLink.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { rfpReasonSentences } from '#shared/rfp/index.ts';
import { deadlineLine, isProvisional, type Opportunity } from './opportunityWords.ts';
import { useWriterName, type ProposalState } from './useOpportunities.ts';

/** How the opportunity stands against the company's own facts; nothing is asked while that is switched off. */
export function useQualification(workspaceId: string, opportunityId: string) {
  const enabled = api.settings.getStateFirstQualificationEnabled.useQuery().data === true;
  return api.rfp.qualification.useQuery({ workspaceId, opportunityId }, { enabled, staleTime: 0 }).data;
}

function proposalLine({ artifactId, status, isDrafting }: ProposalState, writer: string) {
  if (artifactId) return 'A proposal draft is ready.';
  if (!status) return undefined;
  if (status === 'awaiting_input') return `${writer} has a question for you in the room.`;
  if (isDrafting) return `${writer} is writing the proposal.`;
  return status === 'failed' || status === 'cancelled'
    ? 'The last draft did not finish.'
    : `${writer} finished.`;
}

interface RfpItemBodyProps {
  opportunity: Opportunity;
  workspaceId: string;
  proposal: ProposalState;
}

export function RfpItemBody({ opportunity, workspaceId, proposal }: RfpItemBodyProps) {
  const { id, payload, url } = opportunity;
  const fit = useQualification(workspaceId, id)?.fit;
  const draft = proposalLine(proposal, useWriterName());
  const summary = textOf(payload.summary);
  const missing = rfpReasonSentences(payload.missingFacts)
    .map((sentence) => sentence.charAt(0).toLowerCase() + sentence.slice(1))
    .join(', ');
  return (
    <div className="space-y-2 text-ui wrap-anywhere">
      {summary && <p className="max-w-176 whitespace-pre-line">{summary}</p>}
      {fit && (
        <div>
          <p className="kind">Fit</p>
          <p>
            {fit.score}/100 · {fit.grounded ? 'Grounded in your company facts' : 'Provisional'}
            {fit.criticalGaps.length > 0 && ` · confirm ${fit.criticalGaps.join(', ')}`}
          </p>
        </div>
      )}
      {isProvisional(opportunity) && (
        <p className="text-needs-ink">
          Some solicitation details are unconfirmed{missing && `: ${missing}`}.
        </p>
      )}
      <p className="text-ink-2">{deadlineLine(opportunity)}</p>
      {url && (
        <ExternalLink url={url} className="block truncate">
          {url}
        </ExternalLink>
      )}
      {draft && <p className="text-ink-2">{draft}</p>}
    </div>
  );
}
