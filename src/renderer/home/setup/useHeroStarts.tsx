/*
 * Runs the first piece of work the owner picks for a workspace: an RFP search, an inbox review, a
 * stock brief or a room to open. The starts that it returns go through begin, which passes them to
 * the model guard and then runs them as one shared mutation. Each installs what its room needs,
 * saves the chosen use case and records the answer. A step that throws ends the start there and
 * shows one toast. Work that costs money is remembered in a ref, so that pressing again after a
 * late failure repeats the cheap steps only.
 */
import { useMutation } from '@tanstack/react-query';
import { useRef } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { useModelGuard } from '#renderer/chat/keys/useHandToAgent.ts';
import { fromHere } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { findUseCase } from '#shared/onboarding/index.ts';
import { RFP_PACK_IDS } from '#shared/packs/packIds.ts';
import { RFP_PROGRAM_ID, rfpCompanyFacts } from '#shared/rooms/index.ts';
import { useAnswer } from './useAnswer.ts';
import { INBOX_PACK_ID, INBOX_ROUTE, useGmailFirstReview } from './useGmailFirstReview.tsx';

const STOCK_PACK_ID = findUseCase('stocks')?.pack ?? '';
const STOCKS_ROUTE = `/programs/${STOCK_PACK_ID}`;
const BOOKS_PACK_ID = findUseCase('books')?.pack ?? '';
const BOOKS_ROUTE = '/programs/quickbooks';
const ROOM_READY = 'Your room is ready';

interface RfpSearch {
  sentence: string;
  /** Ids of packs; a guided search looks everywhere. */
  markets: readonly string[];
  neverBid: string;
}

interface HeroOptions {
  useCase: string;
  /** The first search is followed on Home. */
  isGuided: boolean;
  /** The room asks its questions itself. */
  setsUpInRoom: boolean;
  onResolved: () => void;
}

/** The first piece of work of a new workspace. Each start stops where something fails, and can be tried again. */
export function useHeroStarts({ useCase, isGuided, setsUpInRoom, onResolved }: HeroOptions) {
  const workspaceId = useActiveProjectId();
  const utils = api.useUtils();
  const { client } = utils;
  const navigate = useNavigate();
  const whenReady = useModelGuard();
  const answer = useAnswer('hero', onResolved);
  const gmail = useGmailFirstReview();
  /** What has begun costs money, so another try does not begin it anew. */
  const begun = useRef<string>(undefined);

  // skipBundle is left out of the request unless it is true, since spreading false adds no key.
  const install = (packId: string, skipBundle = false) =>
    client.solutionPacks.install.mutate({ workspaceId, packId, ...(skipBundle && { skipBundle }) });
  // The refetches are not awaited, so a slow list does not hold up the start.
  const refresh = () => {
    for (const group of [utils.solutionPacks.list, utils.playbooks, utils.programs]) void group.invalidate();
  };
  const savePriorities = (chosen = useCase) =>
    client.onboarding.profile.upsert.mutate({ workspaceId, priorities: [chosen] });

  /** False when it failed, which the owner has been told. */
  const settle = (route: 'rfp' | 'stocks') =>
    answer.mutateAsync({ route }).then(
      () => true,
      () => false,
    );

  // The facts go first, then the profile is read and written. The profile text is sent only when
  // the stored one is missing or blank, so a description the owner already has is not replaced by
  // a search sentence.
  async function saveCompany({ sentence, neverBid }: RfpSearch) {
    const facts = rfpCompanyFacts({ products: sentence, neverBid: neverBid.trim() });
    await client.companyState.captureMany.mutate({ workspaceId, facts, authority: 'user_confirmed' });
    const profile = await client.onboarding.profile.get.query({ workspaceId });
    await client.onboarding.profile.upsert.mutate({
      workspaceId,
      priorities: [useCase],
      ...(!profile?.profileText?.trim() && { profileText: sentence }),
    });
  }

  // A guided search starts a scan, any other runs the landing playbook of an installed pack.
  // Without such a playbook nothing is started and no error is raised.
  async function startSearch(products: string, landingPlaybookId: string | undefined) {
    if (isGuided) {
      const { scanId, runIds, errors } = await client.rfp.startScan.mutate({
        workspaceId,
        products,
        researchProductContext: true,
        requestKey: crypto.randomUUID(),
      });
      // Errors alone do not stop it. With one run id and two errors the search counts as started;
      // only with neither a scan nor a run does it throw, which leaves begun unset so that the
      // next try searches again.
      if (!scanId && runIds.length === 0) throw new Error(errors[0] ?? 'Could not start the search');
    } else if (landingPlaybookId) {
      await client.runs.start.mutate({
        workspaceId,
        playbookId: landingPlaybookId,
        inputs: { products },
        force: true,
      });
    }
  }

  async function startRfp(search: RfpSearch) {
    const sentence = search.sentence.trim();
    // Filtering the fixed list keeps its order whatever order the markets were chosen in, and
    // drops ids that are not RFP packs.
    const packIds = isGuided ? RFP_PACK_IDS : RFP_PACK_IDS.filter((id) => search.markets.includes(id));
    const landings: string[] = [];
    // One after another, so landings follows the order of packIds and landings[0] belongs to the
    // first pack that has a landing playbook.
    for (const packId of packIds) {
      // The bundle is skipped only when a single pack is installed; with two or more, each install
      // is sent without the flag.
      const { landingPlaybookId } = await install(packId, packIds.length === 1);
      if (landingPlaybookId) landings.push(landingPlaybookId);
    }
    refresh();
    await saveCompany({ ...search, sentence });
    // Marked as begun only after startSearch has resolved. If the search starts but settle fails,
    // another press with the same sentence goes past this line without searching; a changed
    // sentence searches anew.
    if (begun.current !== sentence) await startSearch(sentence, landings[0]);
    begun.current = sentence;
    // Neither awaited nor reported: the search does not depend on this research, so its failure
    // must not fail the start.
    client.companyState.startResearch.mutate({ workspaceId, sentence }).catch(() => {});
    await settle('rfp');
  }

  async function openRfpRoom() {
    // Called before the first await, at the moment the work begins rather than after the installs.
    const leadOn = fromHere();
    for (const packId of RFP_PACK_IDS) await install(packId);
    refresh();
    await savePriorities();
    // Leads on only when the answer is saved. After a failure the owner stays here and can press
    // again.
    if (await settle('rfp')) leadOn(ROOM_READY, () => void navigate(`/programs/${RFP_PROGRAM_ID}`));
  }

  async function startInbox() {
    const leadOn = fromHere();
    if (setsUpInRoom) {
      await install(INBOX_PACK_ID);
      refresh();
    } else {
      // Three outcomes: null ends the start with no priority or answer saved, false warns and
      // still goes on to the room, true goes on without a word.
      const isReviewing = await gmail.run(true);
      if (isReviewing === null) return;
      if (!isReviewing) {
        toast.warning('Gmail is connected, but the first review didn’t start', {
          description: 'The inbox room shows what’s left to finish.',
        });
      }
    }
    await savePriorities();
    // Not awaited, unlike settle, so the room opens whether or not this answer gets saved.
    answer.mutate({ route: 'inbox' });
    leadOn(ROOM_READY, () => void navigate(INBOX_ROUTE));
  }

  async function startStocks(tickers: string) {
    const leadOn = fromHere();
    await install(STOCK_PACK_ID);
    await savePriorities();
    const { runError } = await client.solutionPacks.saveSetupInput.mutate({
      workspaceId,
      packId: STOCK_PACK_ID,
      inputName: 'tickers',
      value: tickers,
      runFirst: begun.current !== tickers,
    });
    // A runError comes back as a value because the tickers themselves were saved. The start goes
    // on, but begun stays as it was, so the same tickers sent again still ask for the first run.
    if (runError) {
      toast.warning('Your tickers are saved, but the first brief didn’t start', { description: runError });
    } else begun.current = tickers;
    refresh();
    if (await settle('stocks')) leadOn(ROOM_READY, () => void navigate(STOCKS_ROUTE));
  }

  async function openBooksRoom() {
    const leadOn = fromHere();
    await install(BOOKS_PACK_ID);
    refresh();
    await savePriorities();
    answer.mutate({ route: null });
    leadOn(ROOM_READY, () => void navigate(BOOKS_ROUTE));
  }

  // The work travels as the mutation's variable, so one isPending covers all starts, and onError
  // has the fallback text of the start that failed.
  const { mutate, isPending } = useMutation({
    mutationFn: ({ work }: { work: () => Promise<void>; otherwise: string }) => work(),
    onError: ({ message }, { otherwise }) => void toast.error(message || otherwise),
  });
  // A press while another start is running is dropped, not queued.
  const begin = (otherwise: string, work: () => Promise<void>) => {
    if (!isPending) whenReady(() => mutate({ work, otherwise }));
  };
  return {
    isBusy: isPending,
    dialog: gmail.dialog,
    hasGmail: gmail.alreadyConnected,
    /** Only what is suggested later lacks it when that fails. */
    keepPriority: (chosen: string) => void savePriorities(chosen).catch(() => {}),
    startRfp: (search: RfpSearch) => begin('Could not start the scan', () => startRfp(search)),
    openRfpRoom: () => begin('Could not open the RFP room', openRfpRoom),
    startInbox: () => begin('Could not connect Gmail', startInbox),
    startStocks: (tickers: string) => begin('Could not start the stock brief', () => startStocks(tickers)),
    openBooksRoom: () => begin('Could not open the QuickBooks room', openBooksRoom),
  };
}
