import { ExternalLink } from '#renderer/chat/results/ExternalLink.tsx';
import { textOf } from '#shared/isRecord.ts';
import { rfpReasonSentences } from '#shared/rfp/index.ts';
import { deadlineLine, isProvisional, type Opportunity } from './opportunityWords.ts';
import { useWriterName, type ProposalState } from './useOpportunities.ts';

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
  proposal: ProposalState;
}

export function RfpItemBody({ opportunity, proposal }: RfpItemBodyProps) {
  const { payload, url } = opportunity;
  const draft = proposalLine(proposal, useWriterName());
  const summary = textOf(payload.summary);
  const missing = rfpReasonSentences(payload.missingFacts)
    .map((sentence) => sentence.charAt(0).toLowerCase() + sentence.slice(1))
    .join(', ');
  return (
    <div className="space-y-2 text-ui wrap-anywhere">
      {summary && <p className="max-w-176 whitespace-pre-line">{summary}</p>}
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
