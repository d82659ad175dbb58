import type { ReactNode } from 'react';
import { MarkdownContent } from '#renderer/chat/markdown/MarkdownContent.tsx';
import { describeCadenceLabel, describeTrigger } from '#renderer/playbooks/schedule/describeTrigger.ts';
import { DESTINATIONS } from '#renderer/playbooks/schedule/ScheduleEditor.tsx';
import { deriveCadenceFromTrigger } from '#renderer/playbooks/schedule/scheduleState.ts';
import { useAgentsMap } from '#renderer/playbooks/useAgentsMap.ts';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { PageGroup } from '#renderer/ui/Page.tsx';
import { RelativeTime } from '#renderer/ui/RelativeTime.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { PlanOverview } from '../plan/PlanOverview.tsx';
import { fromPlaybookSteps } from '../plan/planSteps.ts';
import { SavedBrowserStepsRow } from './SavedBrowserStepsRow.tsx';
import type { StoredPlaybook } from './usePlaybookUpdate.ts';

const SummaryItem = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="min-w-0">
    <dt className="kind">{label}</dt>
    <dd className="mt-1 text-ui wrap-anywhere">{children}</dd>
  </div>
);

/** What a workflow does, who does it and when. */
export function OverviewTab({ playbook }: { playbook: StoredPlaybook }) {
  const { trigger, defaultAgentId, outputDestination, instructions, guardrails } = playbook;
  const agentsMap = useAgentsMap(playbook.workspaceId);
  const cadence = deriveCadenceFromTrigger(trigger);
  const when = cadence.kind === 'cron' ? describeTrigger(trigger).label : describeCadenceLabel(cadence);
  const steps = fromPlaybookSteps(playbook.steps ?? [], agentsMap, defaultAgentId);
  const told = instructions && <MarkdownContent content={instructions} />;
  return (
    <>
      <Sheet className="mt-5">
        <dl className="grid grid-cols-4 gap-4 p-4">
          <SummaryItem label="Agent">{agentsMap.get(defaultAgentId ?? '')?.name ?? 'No agent'}</SummaryItem>
          <SummaryItem label="Schedule">
            {playbook.recurrencePausedAt ? 'Paused after failed runs' : when}
          </SummaryItem>
          <SummaryItem label="Result goes to">
            {outputDestination?.target ?? DESTINATIONS[outputDestination?.kind ?? 'none']}
          </SummaryItem>
          <SummaryItem label="Last changed">
            <RelativeTime iso={playbook.lastModified} />
          </SummaryItem>
        </dl>
        <SavedBrowserStepsRow playbookId={playbook.id} />
      </Sheet>
      {steps.length > 0 ? (
        <PageGroup title="Steps" count={steps.length}>
          <Sheet className="p-1.5">
            <PlanOverview steps={steps} />
            {told && (
              <Disclosure label="Instructions" className="p-2.5">
                {told}
              </Disclosure>
            )}
          </Sheet>
        </PageGroup>
      ) : (
        told && (
          <PageGroup title="Instructions">
            <Sheet className="p-4">{told}</Sheet>
          </PageGroup>
        )
      )}
      {guardrails && guardrails.length > 0 && (
        <PageGroup title="Guardrails">
          <Sheet>
            <ul className="divide-y divide-line text-ui">
              {[...new Set(guardrails)].map((rule) => (
                <li key={rule} className="px-4 py-2.5">
                  {rule}
                </li>
              ))}
            </ul>
          </Sheet>
        </PageGroup>
      )}
    </>
  );
}
