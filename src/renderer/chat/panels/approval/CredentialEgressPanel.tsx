import { Check, Globe, KeyRound, Plug, X } from 'lucide-react';
import { isRecord } from '#shared/isRecord.ts';
import { readableName } from '#shared/readableName.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { toolFacts } from '#shared/tools/index.ts';
import { AnswerButton } from '../AnswerButton.tsx';
import { PanelCard } from '../PanelCard.tsx';
import type { PanelProps } from '../panelProps.ts';

/** A saved credential would go to a place where it has never been. */
export function CredentialEgressPanel({ props, variant, onSubmit, onCancel }: PanelProps) {
  const { credentialName, toolName } = props;
  const hosts: unknown[] = Array.isArray(props.hosts) ? props.hosts : [];
  const receiver = isRecord(props.receiver) ? props.receiver : undefined;
  const kind = receiver?.kind === 'connection' ? 'connection' : 'tool';
  const addresses = hosts.length === 1 ? 'this address' : 'these addresses';
  const places = [receiver && `this ${kind}`, hosts.length > 0 && addresses].filter(Boolean).join(' and ');
  return (
    <PanelCard
      flag="Approval"
      variant={variant}
      icon={<KeyRound className="text-needs-ink" />}
      title="Send a credential to a new destination?"
      meta={
        typeof toolName === 'string'
          ? (toolFacts(toolName)?.words?.label ?? readableName(bareToolName(toolName)))
          : undefined
      }
      actions={
        <>
          <AnswerButton variant="go" onClick={() => onSubmit({ action: 'approve' })}>
            <Check /> Send it
          </AnswerButton>
          <AnswerButton onClick={onCancel}>
            <X /> {"Don't send"}
          </AnswerButton>
        </>
      }
    >
      <p>
        This task wants to send your saved credential{' '}
        <b className="wrap-anywhere">{typeof credentialName === 'string' ? credentialName : 'unknown'}</b> to
        a place it has never been sent before.
      </p>
      <ul className="divide-y divide-line rounded-2 border border-line bg-sheet empty:hidden">
        {receiver && (
          <li className="flex gap-2.5 px-3 py-2">
            <Plug className="mt-px text-ink-3" />
            <span className="min-w-0 wrap-anywhere">
              The {kind} <b>{String(receiver.name)}</b>
            </span>
          </li>
        )}
        {hosts.map(String).map((host) => (
          <li key={host} className="flex gap-2.5 px-3 py-2">
            <Globe className="mt-px text-ink-3" />
            <span className="min-w-0 font-mono break-all">{host}</span>
          </li>
        ))}
      </ul>
      <p className="text-ink-2">
        Only approve if you recognise {places || addresses} as somewhere this credential belongs. If the task
        has been reading web pages, emails, or documents, the {receiver ? 'request' : 'address'} may have come
        from that content rather than from you.{receiver && ' Tavrin remembers your approval.'}
      </p>
    </PanelCard>
  );
}
