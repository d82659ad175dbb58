/*
 * Draws the summary of one workflow: a row of four facts, then its steps, instructions and
 * guardrails where there are any. The playbook arrives whole as a prop, while agent names, the
 * next run time and the saved browser steps come from lookups of their own, so the tab can draw
 * first and fill in later. Stored steps go through fromPlaybookSteps into the shape that
 * PlanOverview draws. The one change made from here is forgetting the saved browser steps, after a
 * confirmation.
 */
import { useState, type ReactNode } from 'react';
import { toast } from 'sonner';
import { MarkdownContent } from '#renderer/chat/markdown/MarkdownContent.tsx';
import { describeTrigger } from '#renderer/playbooks/schedule/describeTrigger.ts';
import { DESTINATIONS } from '#renderer/playbooks/schedule/ScheduleEditor.tsx';
import { nextRunInWords } from '#renderer/playbooks/schedule/nextRunInWords.ts';
import { useAgentsMap } from '#renderer/playbooks/useAgentsMap.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { PageGroup } from '#renderer/ui/Page.tsx';
import { RelativeTime } from '#renderer/ui/RelativeTime.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { PlanOverview } from '../plan/PlanOverview.tsx';
import { fromPlaybookSteps } from '../plan/planSteps.ts';
import type { StoredPlaybook } from './usePlaybookUpdate.ts';

/**
 * A long value without spaces breaks inside its own quarter of the row instead of running into the
 * next column.
 */
const SummaryItem = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="min-w-0">
    <dt className="kind">{label}</dt>
    <dd className="mt-1 text-ui wrap-anywhere">{children}</dd>
  </div>
);

/** The category of a workflow that a standing job of a room runs. */
const ROOM_JOB = 'program-room-responsibility';

/** What a workflow does, who does it and when. */
export function OverviewTab({ playbook }: { playbook: StoredPlaybook }) {
  const { trigger, defaultAgentId, outputDestination, instructions, guardrails } = playbook;
  const agentsMap = useAgentsMap(playbook.workspaceId);
  const { data: jobs } = api.jobs.list.useQuery({ workspaceId: playbook.workspaceId });
  // The job of a workflow has the same id as the workflow. While the list loads, or when it holds
  // no such job, this is undefined and the line under the schedule is left out.
  const nextRunAt = jobs?.find(({ id }) => id === playbook.id)?.trigger?.nextRunAt;
  // A playbook without steps gives an empty list, which selects the layout with the instructions
  // alone. A step names an agent only where it departs from the default: with default "a", a step
  // for "a" shows none and a step for "b" shows the name that agentsMap has for "b".
  const steps = fromPlaybookSteps(playbook.steps ?? [], agentsMap, defaultAgentId);
  // Placed in one of two spots: folded under the steps, or in a group of its own when there are no
  // steps. Missing or empty instructions leave this falsy, and both spots stay out.
  const told = instructions && <MarkdownContent content={instructions} />;
  return (
    <>
      <Sheet className="mt-5">
        <dl className="grid grid-cols-4 gap-4 p-4">
          <SummaryItem label="Agent">{agentsMap.get(defaultAgentId ?? '')?.name ?? 'No agent'}</SummaryItem>
          <SummaryItem label="Schedule">
            {playbook.recurrencePausedAt ? 'Paused after failed runs' : describeTrigger(trigger).label}
            {nextRunAt && <p className="text-small text-ink-2">{nextRunInWords(nextRunAt)}</p>}
          </SummaryItem>
          <SummaryItem label="Result goes to">
            {playbook.category === ROOM_JOB
              ? 'Its room'
              : (outputDestination?.target ?? DESTINATIONS[outputDestination?.kind ?? 'none'])}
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

interface OfPlaybook {
  playbookId: string;
}

/** The clicks that a workflow repeats in the browser without an agent. */
function SavedBrowserStepsRow({ playbookId }: OfPlaybook) {
  const [isAsking, setIsAsking] = useState(false);
  const { data, refetch } = api.browser.recipes.forWorkflow.useQuery({ playbookId }, { staleTime: 0 });
  const forget = api.browser.recipes.forget.useMutation({
    // Closing comes first and the refetch is not awaited, so the row can stay for a moment until
    // the new answer lacks the entry. A failure does not touch isAsking: the dialog stays open for
    // another try.
    onSuccess() {
      setIsAsking(false);
      void refetch();
      toast.success('Forgot the saved browser steps');
    },
    onError: toastError,
  });
  // Still loading and nothing saved look the same here, and the row draws nothing for either. The
  // return must stay below the hooks, since React needs them in the same order on each render.
  const entry = data?.find((saved) => saved.playbookId === playbookId);
  if (!entry) return null;
  // An unreadable time makes an Invalid Date, whose getTime() is NaN. The check below then leaves
  // out the date and keeps the count and the button.
  const savedAt = new Date(entry.savedAt);
  return (
    <div className="flex items-center gap-3 border-t border-line px-4 py-2.5 text-ui">
      <b>Saved browser steps ({entry.steps})</b>
      {!Number.isNaN(savedAt.getTime()) && (
        <span className="text-ink-2">
          Saved {savedAt.toLocaleDateString('en-US', { dateStyle: 'medium' })}
        </span>
      )}
      <Button size="sm" className="ml-auto" onClick={() => setIsAsking(true)}>
        Forget saved steps
      </Button>
      <ConfirmDialog
        open={isAsking}
        onOpenChange={setIsAsking}
        title="Forget saved steps?"
        description="The next run will use the agent again and save new steps."
        confirmLabel="Forget saved steps"
        variant="danger"
        pending={forget.isPending}
        onConfirm={() => forget.mutate({ playbookId })}
      />
    </div>
  );
}
