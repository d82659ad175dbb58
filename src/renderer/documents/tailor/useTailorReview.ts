/*
 * Runs the review of a tailored copy: it asks for proposals over a stream, gathers them into
 * groups, and applies or rejects them on the server. Checks that the server returns replace the
 * local ones and the cached artifact's together, while groups and streams live only in this hook.
 * Each change of groups or checks is also published to the suggestion store, and actions taken in
 * the text come back as a window event. Leaving the panel stops the streams and resets that store.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useLocation } from 'react-router';
import { toast } from 'sonner';
import { countOf } from '#shared/countOf.ts';
import { needsChange, type TailorCheck } from '#shared/schemas/tailoring.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { useRefreshArtifact } from '../page/useDocumentSaving.ts';
import { NO_TAILORING, useTailorSuggestions } from '../proposals/tailorSuggestions.ts';
import { useWindowEvent } from '../proposals/useWindowEvent.ts';
import { previewFromChange, suggestionOf, type TailorChangeGroup, withChange } from './changeGroups.ts';

/**
 * A rejected proposal is asked for again while the check's regenCount is below this: 2 still leads
 * to a new request, 3 does not.
 */
const REGEN_CAP = 3;

export interface ReviewHost {
  artifactId: string;
  storedChecks: TailorCheck[];
  saveIfDirty: () => Promise<boolean>;
  /** The document is read-only while changes are applied to it. */
  onApplyingChange: (isApplying: boolean) => void;
}

export type TailorReview = ReturnType<typeof useTailorReview>;

export function useTailorReview({ artifactId, storedChecks, saveIfDirty, onApplyingChange }: ReviewHost) {
  const utils = api.useUtils();
  const { artifacts } = utils.client;
  const refresh = useRefreshArtifact(artifactId);
  const [checks, setChecks] = useState(storedChecks);
  const [groups, setGroups] = useState<TailorChangeGroup[]>([]);
  const [failedCount, setFailedCount] = useState(0);
  // A rejection asks again while the first stream may still run.
  const [streams, setStreams] = useState<{ checkIds: string[]; stop: () => void }[]>([]);
  // Aborted when the panel goes away; propose hooks each stream to it.
  const lifetime = useRef<AbortSignal>(undefined);
  // A ref, because a second click can come before the next render, when state would still read
  // false.
  const isApplying = useRef(false);

  // Checks that have a proposal or are part of a running request. Without them taken out, the same
  // check could be asked for twice.
  const inHand = new Set([...groups, ...streams].flatMap(({ checkIds }) => checkIds));
  const unanswered = checks
    .filter((check) => needsChange(check) && !inHand.has(check.id))
    .map(({ id }) => id);

  // The cache is updated along with the state, so other readers of the artifact see the same
  // checks. A row without tailorProvenance is left as it is.
  const takeChecks = (stored: TailorCheck[]) => {
    setChecks(stored);
    utils.artifacts.getById.setData({ id: artifactId }, (row) =>
      row?.tailorProvenance ? { ...row, tailorProvenance: { ...row.tailorProvenance, checks: stored } } : row,
    );
  };
  const showStatus = (id: string, status: TailorCheck['status']) =>
    setChecks((all) => all.map((check) => (check.id === id ? { ...check, status } : check)));

  // The signal is taken before the wait for saving: if the panel closes meanwhile, no stream is
  // opened that nobody would stop. A failed save also ends here, since the request names the
  // artifact and does not carry its text.
  const propose = async (checkIds: string[], rejected?: string) => {
    const panel = lifetime.current;
    if (checkIds.length === 0 || !(await saveIfDirty()) || panel?.aborted) return;
    // Also serves as the stream's identity when it is taken out of the list.
    const stop = () => {
      subscription.unsubscribe();
      setStreams((all) => all.filter((stream) => stream.stop !== stop));
    };
    const subscription = artifacts.tailorStream.subscribe(
      { artifactId, checkIds, rejected },
      {
        // Each ready change joins the groups at once. The other event carries the number of
        // failures and ends the stream.
        onData: (event) => {
          if (event.type === 'change-ready') return setGroups((all) => withChange(all, event.change));
          setFailedCount(event.failed);
          stop();
        },
        onError: (error) => {
          toastError(error);
          stop();
        },
      },
    );
    panel?.addEventListener('abort', stop);
    setFailedCount(0);
    setStreams((all) => [...all, { checkIds, stop }]);
  };

  // One run at a time. The finally block lifts the read-only state on every way out, including an
  // early return after a failed save.
  const apply = async (accepted: TailorChangeGroup[]) => {
    if (accepted.length === 0 || isApplying.current) return;
    isApplying.current = true;
    onApplyingChange(true);
    try {
      if (!(await saveIfDirty())) return;
      const { checks: stored, focusBlockIds } = await artifacts.tailorApplyChanges.mutate({
        artifactId,
        changes: accepted.map(({ change, metCheckIds }) => ({ ...change, checkIds: metCheckIds })),
        passCheckIds: accepted.flatMap(({ metCheckIds }) => metCheckIds),
      });
      takeChecks(stored);
      setGroups((all) => all.filter(({ sig }) => !accepted.some((group) => group.sig === sig)));
      // A change whose own check still needs work after applying did not take effect. Of 3
      // accepted changes with 1 such check, the warning counts 1.
      const open = new Set(stored.filter(needsChange).map(({ id }) => id));
      const missed = accepted.filter(({ change }) => open.has(change.checkId)).length;
      if (missed > 0)
        toast.warning(`${countOf(missed, 'change')} no longer fit the text. Ask for new proposals.`);
      // Checks that shared the place but wanted other words. Their group is gone now, so those
      // that need a change become unanswered again.
      const left = accepted.flatMap(({ checkIds, metCheckIds }) =>
        checkIds.filter((id) => !metCheckIds.includes(id)),
      );
      if (left.length > 0) {
        toast.info(
          `Still open: ${countOf(left.length, 'requirement')} that needed other words in the same place. Ask for new proposals.`,
        );
      }
      // The text is reloaded before the focus is set, as the ids come from the applied version.
      await refresh();
      useTailorSuggestions.setState({ focusBlockIds });
    } catch (error) {
      toastError(error);
    } finally {
      isApplying.current = false;
      onApplyingChange(false);
    }
  };

  // The group disappears at once and every check in it is rejected on the server, but only those
  // of the shown change are asked for again, with its text sent along as the rejected one.
  const reject = async ({ sig, change, checkIds }: TailorChangeGroup) => {
    setGroups((all) => all.filter((group) => group.sig !== sig));
    try {
      const answers = await Promise.all(
        checkIds.map((checkId) => artifacts.tailorRejectChange.mutate({ artifactId, checkId })),
      );
      const stored = answers.at(-1)?.checks ?? [];
      takeChecks(stored);
      // A check missing from the answer counts as having reached the limit, so it is not retried.
      const tries = stored.find(({ id }) => id === change.checkId)?.regenCount ?? REGEN_CAP;
      if (tries < REGEN_CAP)
        await propose([change.checkId, ...(change.checkIds ?? [])], previewFromChange(change));
      else toast.info('Reached the retry limit — ask copilot for a different take.');
    } catch (error) {
      toastError(error);
    }
  };

  // Shows the result before the server answers and returns to 'auto' on failure, the status under
  // which the button is offered.
  const verify = async (checkId: string) => {
    showStatus(checkId, 'passed');
    try {
      takeChecks((await artifacts.tailorVerifyCheck.mutate({ artifactId, checkId })).checks);
    } catch (error) {
      toastError(error);
      showStatus(checkId, 'auto');
    }
  };

  // A "no" needs a proposal, but only once the server has stored it; after an error the function
  // returns before asking.
  const confirm = async (checkId: string, isCovered: boolean) => {
    showStatus(checkId, isCovered ? 'passed' : 'pending');
    try {
      takeChecks(
        (await artifacts.tailorConfirmCheck.mutate({ artifactId, checkId, confirm: isCovered })).checks,
      );
    } catch (error) {
      toastError(error);
      return showStatus(checkId, 'presumed');
    }
    if (!isCovered) await propose([checkId]);
  };

  // The event carries only the signature. If that group has gone in the meantime, nothing happens.
  useWindowEvent('tailor-suggestion-action', ({ sig, action }) => {
    const group = groups.find((one) => one.sig === sig);
    if (group) void (action === 'accept' ? apply([group]) : reject(group));
  });

  // Depends on the checks as well, because the labels of a suggestion come from them.
  useEffect(
    () => useTailorSuggestions.setState({ suggestions: groups.map((group) => suggestionOf(group, checks)) }),
    [groups, checks],
  );

  // Proposals cost money, so only a copy that was just made gets them unasked.
  const arrival = useLocation().state as { isJustTailored?: boolean } | null;
  // An effect event, so the effect below can run once and still read the current values.
  const begin = useEffectEvent(() => arrival?.isJustTailored && void propose(unanswered));
  // The signal must be in place before begin, since propose reads it straight away.
  useEffect(() => {
    const panel = new AbortController();
    lifetime.current = panel.signal;
    begin();
    return () => {
      panel.abort();
      useTailorSuggestions.setState(NO_TAILORING);
    };
  }, []);

  return {
    checks,
    groups,
    failedCount,
    unanswered,
    streaming: streams.length > 0,
    // Proposals that have already arrived stay in the groups.
    stop: () => streams.forEach(({ stop }) => stop()),
    propose,
    apply,
    reject,
    verify,
    confirm,
  };
}
