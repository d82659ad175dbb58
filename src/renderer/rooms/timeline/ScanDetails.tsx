/** What a review of a source covered, and what it could not read. */
import type { ReactNode } from 'react';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { parseFromHeader } from '#shared/email/parseFromHeader.ts';
import {
  openUnreadableEmails,
  unreadableReasonLabel,
  type MomentPayload,
  type ProgramWorkSession,
  type RoomMoment,
} from '#shared/rooms/index.ts';
import { gmailThreadUrl } from '#shared/sourceLinks.ts';

const SCOPES = { full: 'Full source scan', incremental: 'Since last scan', bounded: 'Latest sample' };

const Listed = ({
  heading,
  bulleted,
  children,
}: {
  heading: string;
  bulleted?: boolean;
  children: ReactNode;
}) => (
  <div>
    <p className="kind">{heading}</p>
    <ul
      aria-label={heading}
      className={`mt-1 space-y-0.5 text-ui wrap-anywhere ${bulleted ? 'list-disc pl-4.5' : ''}`}
    >
      {children}
    </ul>
  </div>
);

function reachOf({
  checkpoint: { sourceExhausted, sourceTotalEstimate: estimate },
  coverage: { reviewed },
}: ProgramWorkSession): string {
  if (sourceExhausted) return 'I reached the end of this scan.';
  if (estimate === null) return 'More source items may remain. Saved cards are ready to use.';
  const remainder = estimate > reviewed ? `; about ${estimate - reviewed} remain` : '';
  return `${reviewed} of about ${estimate} reviewed${remainder}. Saved cards are ready to use.`;
}

function ScanReceipt({ session }: { session: ProgramWorkSession }) {
  const { coverage, readCoverage, batches } = session;
  const when = new Date(session.completedAt ?? session.startedAt).toLocaleString(undefined, {
    dateStyle: 'medium',
    timeStyle: 'short',
  });
  const figures = [
    `${coverage.reviewed} reviewed`,
    `${coverage.needsUser} need you`,
    `${coverage.cleared} summarized or cleared`,
    ...(readCoverage ? [`${readCoverage.read} of ${readCoverage.total} read in full`] : []),
  ];
  return (
    <div className="space-y-0.5 text-ui text-ink-2">
      <p className="font-medium text-ink">{`${SCOPES[session.scanMode]} · ${session.sourceLabel} · ${when}`}</p>
      <p>{figures.join(' · ')}</p>
      <p>{reachOf(session)}</p>
      {session.status === 'partial' && (
        <p>{`Progress is saved across ${batches.length} ${batches.length === 1 ? 'batch' : 'batches'}. Resume the saved scan from the Scan inbox menu.`}</p>
      )}
    </div>
  );
}

export function UnreadableEmails({ session }: { session: ProgramWorkSession }) {
  const emails = session.status === 'processing' ? [] : openUnreadableEmails(session);
  if (emails.length === 0) return null;
  return (
    <Listed heading="Couldn't read">
      {emails.map(({ sourceItemId, threadId, title, actor, reason }) => {
        const { name, address } = parseFromHeader(actor);
        return (
          <li key={sourceItemId}>
            {`${title.trim() || '(no subject)'} · ${name ?? address ?? actor}`}
            <span className="flex flex-wrap gap-x-2 text-small text-ink-3">
              {unreadableReasonLabel(reason)}
              <a
                href={gmailThreadUrl(threadId)}
                target="_blank"
                rel="noopener noreferrer"
                className="text-ink underline"
              >
                Open in Gmail
              </a>
            </span>
          </li>
        );
      })}
    </Listed>
  );
}

interface ScanDetailsProps {
  session?: ProgramWorkSession | undefined;
  senders?: MomentPayload['senders'];
  clearedByReason?: MomentPayload['clearedByReason'];
}

export function ProgramScanDetails({ session, ...digest }: ScanDetailsProps) {
  const senders = digest.senders ?? [];
  const cleared = Object.entries(digest.clearedByReason ?? {}).filter(([, count]) => count > 0);
  if (!session && senders.length === 0 && cleared.length === 0) return null;
  return (
    <Disclosure label="Scan details" contentClassName="space-y-3">
      {session && <ScanReceipt session={session} />}
      {senders.length > 0 && (
        <Listed heading="By sender">
          {[
            ...new Set(
              senders.map(({ actor, count, summary }) => `${actor} (${count})${summary && ` — ${summary}`}`),
            ),
          ].map((line) => (
            <li key={line}>{line}</li>
          ))}
        </Listed>
      )}
      {cleared.length > 0 && (
        <Listed heading="Cleared">
          {cleared.map(([reason, count]) => (
            <li key={reason}>{`${reason}: ${count}`}</li>
          ))}
        </Listed>
      )}
    </Disclosure>
  );
}

export const whenFinished = (session: ProgramWorkSession | undefined) =>
  session?.status === 'processing' ? undefined : session;

export function ReviewDigest({
  moment,
  session,
}: {
  moment: RoomMoment;
  session?: ProgramWorkSession | undefined;
}) {
  const { needsYou = [], boundary, senders, clearedByReason } = moment.payload;
  return (
    <>
      <p>{moment.text.split('\n')[0]}</p>
      {needsYou.length > 0 && (
        <Listed heading="Needs you" bulleted>
          {needsYou.map(({ workItemId, title }) => (
            <li key={workItemId}>{title}</li>
          ))}
        </Listed>
      )}
      {session && <UnreadableEmails session={session} />}
      {boundary && <p className="text-small text-ink-3">{boundary}</p>}
      <ProgramScanDetails
        session={whenFinished(session)}
        senders={senders}
        clearedByReason={clearedByReason}
      />
    </>
  );
}
