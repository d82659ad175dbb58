/*
 * Saves an authoring draft as a workflow and starts a run of it. `handleRunNow` goes through a
 * chain: count the untested steps, save unless already saved, validate, start. A step of the chain
 * can end it with a toast or by opening a dialog through state. Confirming the untested steps
 * walks the chain again from the top, while confirming the warnings starts the run directly with
 * `force`.
 */
import { useRef, useState } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { fromHere, type LeadOn } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { runNotificationUrl } from '#renderer/shell/runs/watchedRun.ts';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import type { PromoteResult } from '#shared/schemas/promoteReadiness.ts';
import { blockingMessage } from '../launch/useListRun.tsx';
import { ValidationConfirmDialog, type ValidationReport } from '../launch/validationDialogs.tsx';
import { placementOf } from './draftPlacement.ts';

const WARNING_MS = 12_000;

/**
 * Uses `||`, so an empty message also gives way to the reason.
 */
export const promoteFailure = ({ message, reason }: Extract<PromoteResult, { ok: false }>): string =>
  `Promote failed: ${message || reason || 'unknown error'}`;

/** Saves a draft as a workflow, in the place that it was begun for. */
export function usePromote(workspaceId: string) {
  const { client, authoring, playbooks, jobs } = api.useUtils();
  return async (authoringSessionId: string): Promise<PromoteResult> => {
    const result = await client.authoring.promote.mutate({
      workspaceId,
      authoringSessionId,
      promotedBy: 'user',
      ...placementOf(authoringSessionId),
    });
    // Runs for a refused result too, and is not awaited, so the caller gets its answer without
    // waiting for the refetch.
    for (const query of [authoring.list, playbooks, jobs.list]) void query.invalidate();
    if (result.ok && result.scheduleWarning) toast.warning(result.scheduleWarning, { duration: WARNING_MS });
    return result;
  };
}

/** Runs a draft at once, which saves it first. The caller places the dialogs. */
export function useDraftRun(workspaceId: string) {
  const navigate = useNavigate();
  const { client, runs } = api.useUtils();
  const promote = usePromote(workspaceId);
  // A ref, because `onConfirm` adds the id and calls `handleRunNow` at once; the closure would
  // still see the old state. A confirmation holds for that draft as long as the component is
  // mounted.
  const untestedConfirmedRef = useRef(new Set<string>());
  const [busyId, setBusyId] = useState<string | null>(null);
  const [untested, setUntested] = useState<{ id: string; count: number }>();
  const [warned, setWarned] = useState<{ id: string; playbookId: string; report: ValidationReport }>();

  // Turns a rejection into a toast, so `busyId` is always released and the returned promise
  // resolves after a failure as well.
  async function whileBusy(id: string, work: () => Promise<unknown>): Promise<void> {
    setBusyId(id);
    await work().catch(({ message }: Error) => toast.error(`Run failed: ${message}`));
    setBusyId(null);
  }

  async function start(playbookId: string, leadOn: LeadOn, options: { force?: true } = {}): Promise<void> {
    const { runId } = await client.runs.start.mutate({ workspaceId, playbookId, mode: 'normal', ...options });
    void runs.list.invalidate();
    const open = () => void navigate(runNotificationUrl({ id: runId, playbookId }));
    if (leadOn('Run started', open)) toast.success('Run started');
  }

  const handleRunNow = (id: string) =>
    void whileBusy(id, async () => {
      // Called before the first `await`, hence at the moment of the click and not after the
      // requests.
      const leadOn = fromHere();
      const ids = { workspaceId, authoringSessionId: id };
      const count = (await client.authoring.promoteReadiness.query(ids)).untested.length;
      // Ends the chain here, which also releases `busyId` while the dialog waits.
      if (count > 0 && !untestedConfirmedRef.current.has(id)) return setUntested({ id, count });

      // Asks the server for the current state, so that a draft saved by an earlier attempt is not
      // promoted a second time.
      const { state, promotedPlaybookId } = await client.authoring.get.query(ids);
      const saved: PromoteResult =
        state === 'promoted' && promotedPlaybookId
          ? { ok: true, playbookId: promotedPlaybookId }
          : await promote(id);
      if (!saved.ok) return toast.error(promoteFailure(saved));

      const { playbookId } = saved;
      const report = await client.playbooks.validate.query({ workspaceId, playbookId });
      // By now the workflow is saved; errors stop just the run.
      if (report.errors.length > 0) return toast.error(blockingMessage(report.errors));
      // Warnings leave the start to the dialog, which calls `fromHere` afresh when confirmed.
      return report.warnings.length > 0 ? setWarned({ id, playbookId, report }) : start(playbookId, leadOn);
    });

  const dialogs = (
    <>
      {untested && (
        <ConfirmDialog
          open
          onOpenChange={() => setUntested(undefined)}
          title={`${untested.count} step${untested.count === 1 ? ' is' : 's are'} untested.`}
          description="Running anyway is allowed; results may differ from a fully-tested run. Continue?"
          confirmLabel="Save and run"
          variant="go"
          onConfirm={() => {
            // Must come before `handleRunNow`, or the same question would be asked again.
            untestedConfirmedRef.current.add(untested.id);
            setUntested(undefined);
            handleRunNow(untested.id);
          }}
        />
      )}
      {warned && (
        <ValidationConfirmDialog
          open
          onOpenChange={() => setWarned(undefined)}
          report={warned.report}
          isConfirming={busyId !== null}
          onConfirm={() =>
            void whileBusy(warned.id, () => start(warned.playbookId, fromHere(), { force: true })).then(() =>
              setWarned(undefined),
            )
          }
        />
      )}
    </>
  );
  return { handleRunNow, busyId, dialogs };
}
