/*
 * Carries one browser tool call of an agent from start to end. The browser is taken first and its
 * pages refreshed, then the call's targets are described and a plan is made from them; a refusal
 * or a hand-off ends the call there, and anything else goes through the gate. The plan is also the
 * yardstick: once approval is in, the page, the targets and the tenure are compared with it before
 * an action leaves. Afterwards the result may be replaced by a notice, and the audit event, recipe
 * entry, picture and downloads follow. Who holds or controls the browser is shared state in
 * `browserSession`, so these steps cannot change places freely.
 */
import type { ToolCallResult } from '#main/connections/index.ts';
import { createLogger } from '#main/log/index.ts';
import { redactValue } from '#main/runtime/index.ts';
import { emitTraced } from '#main/tools/index.ts';
import {
  BROWSER_HAND_OFF_TOOL,
  isBrowserActingTool,
  refOf,
  type BrowserLiveState,
} from '#shared/browser/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { readBrowserSettings } from '../host/settings.ts';
import { browserSession } from '../session/BrowserSession.ts';
import { uploadsForeignFile } from './browserFiles.ts';
import { processDownloads } from './downloads.ts';
import { handOff } from './handOff.ts';
import { maskSecrets } from './masking.ts';
import {
  actionEvent,
  describeTargets,
  holderOf,
  planBrowserCall,
  refusalMessage,
  type ActionBasis,
  type ActionPatch,
  type BrowserCall,
  type BrowserCallPlan,
  type Targets,
} from './plan.ts';
import { closedHostAmong, shownHosts } from './privatePages.ts';
import { recordRecipeEntry } from './recipes.ts';
import { showsDialog } from './resultSections.ts';
import { withSavedPasswords } from './savedPasswords.ts';
import { takeScreenshot } from './screenshots.ts';
import { takeBrowser, type Tenure } from './takeBrowser.ts';

const log = createLogger('browser-agent');

/**
 * Applies to the line taken from a failed result in `afterCall`; an error that goes through
 * `notDone` is reported uncut.
 */
const MAX_ERROR_CHARS = 200;
const READ_AGAIN = 'This was not done. Read the page again with browser_snapshot, then decide anew.';
const TOOK_OVER = `The person used the browser meanwhile. ${READ_AGAIN}`;
const PAGE_CHANGED = `The page has changed meanwhile. ${READ_AGAIN}`;

export type BrowserCallOutcome =
  | { ok: true; result: ToolCallResult['content']; isError: boolean }
  | {
      /**
       * The optional fields come from the gate. Failures made in this file carry `error` alone,
       * and `dispatch` merges them into the gate's outcome so that its flags survive.
       */
      ok: false;
      error: string;
      declined?: true;
      needsStandingApproval?: true;
      heldBack?: true;
      connection?: string;
      suggestion?: string;
    };

/**
 * The way out that every call to a connection takes: approval, the record of what was sent, the audit event. Once
 * the call is allowed it asks `lastCheck`, which answers why it must not leave after all.
 */
export type OutwardGate = (
  plan: BrowserCallPlan,
  lastCheck: (approval: { byOwner: boolean }) => Promise<string | undefined>,
) => Promise<BrowserCallOutcome>;

/** One browser call of an agent, from the wait for the browser to its picture, its downloads and its recipe entry. */
export async function executeBrowserCall(call: BrowserCall, gate: OutwardGate): Promise<BrowserCallOutcome> {
  const { connectionId, tool, task, signal } = call;
  const holder = holderOf(task);
  // Without a tenure there is no plan yet, so the call ends without an event or a recipe entry.
  // The holder may have gone by the time its label is read, hence the fallback.
  const tenure = await takeBrowser(connectionId, holder, signal);
  if (!tenure) {
    const user = browserSession.leaseHolder(connectionId)?.label ?? 'other work';
    return { ok: false, error: `The browser is in use by ${user}. Nothing was done; try again later.` };
  }
  // The answer is kept for later: an acting call that had to wait was decided on a page that the
  // person has used since, while a reading call can simply go on.
  const tookOver = await browserSession.waitForControlReleased(connectionId, signal);
  signal?.throwIfAborted();
  // The plan takes the address, the hosts and the page version from the session, so these have to
  // be fresh before anything is described or planned.
  await browserSession.refreshPages(connectionId);
  const targets = await describeTargets(connectionId, tool, call.input);
  // Yields either the filled input or a refusal. Even with a refusal a plan is made, from the
  // unfilled input, because the event that reports the refusal is built from a plan.
  const filled = withSavedPasswords(call, targets);
  const plan = planBrowserCall(call, 'input' in filled ? filled.input : call.input, targets);

  // A hand-off leaves before the refusals and never reaches the gate. Its decision is overwritten
  // with 'auto', so its events show that, whatever the plan had decided.
  if (tool === BROWSER_HAND_OFF_TOOL.name) return handToPerson({ ...plan, decision: 'auto' });
  if (tookOver && isBrowserActingTool(tool)) return notDone(plan, 'took_over', TOOK_OVER);
  const refusal = 'refusal' in filled ? filled.refusal : refusalOf(plan);
  if (refusal) return notDone(plan, 'refused', refusal);
  // Comes after the refusals, so that a call that is turned down opens no live view.
  if (plan.settings.liveWhileWorking && !plan.unattended)
    browserSession.openLiveViewOnce(connectionId, holder.id);
  return dispatch(plan, tenure, gate);
}

/**
 * The first reason that applies is the one told. For the element only `null` refuses; `undefined`
 * means that the tool has no single described element, as with browser_press_key, and passes.
 */
function refusalOf(plan: BrowserCallPlan): string | undefined {
  const { decision, input, targets, holder } = plan;
  if (decision === 'refuse') return refusalMessage(plan);
  // Nobody knows what would be pressed.
  if (targets.element === null) return `The element was not found by its ref. ${READ_AGAIN}`;
  // An approval is for one press. A double click would press twice on the strength of a single
  // answer, so it is turned down before anyone is asked.
  if (decision === 'force_ask' && input.doubleClick) {
    return 'What needs approval is clicked only once. Leave out doubleClick.';
  }
  return uploadsForeignFile(input.paths, holder.id)
    ? "Of the browser's own files, only this work's downloads can be uploaded."
    : undefined;
}

/** An address or an error may repeat what was typed. */
function report(plan: BrowserCallPlan, event: AgentEvent): void {
  const secrets = plan.task.secretsAccessed;
  emitTraced(plan, redactValue(maskSecrets(event, secrets), secrets));
}

const reportAction = (plan: BrowserCallPlan, patch: ActionPatch) => report(plan, actionEvent(plan, patch));

/**
 * Reports and records a call that failed before or in the gate. The recipe entry gets `undefined`
 * as its result text, the same value that `afterCall` passes for a result that is an error.
 */
async function notDone(
  plan: BrowserCallPlan,
  basis: ActionBasis,
  error: string,
): Promise<BrowserCallOutcome> {
  reportAction(plan, { status: 'error', basis, error });
  if (plan.recordRecipe && isBrowserActingTool(plan.tool)) await recordRecipeEntry(plan, basis, undefined);
  return { ok: false, error };
}

async function handToPerson(call: BrowserCallPlan): Promise<BrowserCallOutcome> {
  const plan = {
    ...call,
    labels: { running: 'Waiting for you in the browser', done: 'Handed the page to you' },
  };
  // Sent before the wait, so that the person sees the request while it is open. The closing event
  // has the same `seq` and labels.
  reportAction(plan, { status: 'running', basis: 'hand_off' });
  const error = await handOff(plan);
  // Read after the wait, since the person may have moved on to another address.
  const { pageUrl } = browserSession.getState(plan.connectionId);
  reportAction(plan, { status: error ? 'error' : 'done', basis: 'hand_off', pageUrl, error });
  if (error) return { ok: false, error };
  const text = 'The person is done. Read the page again with browser_snapshot.';
  return { ok: true, result: [{ type: 'text', text }], isError: false };
}

/**
 * `basis` starts as 'refused' and is changed only inside the last check. A gate that declines
 * without running that check, or a page that has changed, is therefore recorded as refused.
 */
async function dispatch(
  plan: BrowserCallPlan,
  tenure: Tenure,
  gate: OutwardGate,
): Promise<BrowserCallOutcome> {
  const { connectionId, tool, signal } = plan;
  const acts = isBrowserActingTool(tool);
  let basis: ActionBasis = 'refused';
  // Starts from the present state and can only turn true. Someone who takes control and gives it
  // back while the approval is open has still used the page.
  let tookOver = browserSession.isUnderControl(connectionId);
  const noteControl = (state: BrowserLiveState) => {
    tookOver ||= state.connectionId === connectionId && state.control;
  };

  // Listens before the gate is called, so that control taken during a long approval is noticed.
  // The `finally` removes the listener even when the gate throws.
  browserSession.on('state', noteControl);
  const outcome = await gate(plan, async ({ byOwner }) => {
    const ref = acts && refOf(plan.input);
    if (ref && !tookOver) await browserSession.pointTo(connectionId, ref);
    // What was allowed was this action on this page, and an answer can take hours.
    if (acts && !(await isAsPlanned(plan, tenure)) && !tookOver) return PAGE_CHANGED;
    // Looked at after `isAsPlanned`, because control may be taken during that wait too, and it is
    // told in preference to a changed page. Waiting for the release lets the agent's next read
    // show what the person has left behind.
    if (acts && tookOver) {
      basis = 'took_over';
      await browserSession.waitForControlReleased(connectionId, signal);
      return TOOK_OVER;
    }
    // Reached when nothing stands against the call any more, so a 'running' event means that the
    // gate was given leave to send it.
    basis = basisOf(plan, byOwner);
    reportAction(plan, { status: 'running', basis });
    return undefined;
  }).finally(() => browserSession.off('state', noteControl));

  // The order of the spreads keeps flags such as `declined` from the gate. If the gate fails after
  // its last check has passed, `basis` already holds the ground on which the call was allowed.
  if (!outcome.ok) return { ...outcome, ...(await notDone(plan, basis, outcome.error)) };
  const withheld = await whyWithheld(plan, basis, tenure);
  // An action has happened all the same, and must not pass for one to repeat.
  const told = withheld
    ? { ...outcome, result: [asText(withheld)], isError: outcome.isError || !acts }
    : outcome;
  // `afterCall` gets `told`, not `outcome`, so text that is withheld from the agent stays out of
  // the event and the recipe as well.
  const notes = await afterCall(plan, basis, tenure, told);
  return { ...told, result: [...told.result, ...notes.map(asText)] };
}

const asText = (text: string) => ({ type: 'text' as const, text });

/** What the agent is told in place of a result that it must not read. Even an action's result has the page's title. */
async function whyWithheld(
  { connectionId, offSiteHost }: BrowserCallPlan,
  basis: ActionBasis,
  { approvedHosts }: Tenure,
): Promise<string | undefined> {
  // An unknown list withholds the result; an empty one is an answer and goes on to the check.
  const shown = await shownHosts(connectionId);
  if (!shown) return 'The browser did not say where it is, so its answer is not shown. Read the page again.';
  // The owner may have put another address in its place.
  if (basis === 'approved' && offSiteHost && shown.some(({ host }) => host === offSiteHost))
    approvedHosts.add(offSiteHost);
  // `approvedHosts` belongs to the tenure, so a host added above stays open for the later calls of
  // that tenure.
  const host = await closedHostAmong(shown, readBrowserSettings(connectionId).allowedHosts, approvedHosts);
  return (
    host &&
    `${host} is a private address that is not among the allowed websites, and a tab, frame or download has loaded it, so the browser's answer is not shown. Leave that page. Only if the task needs it, open it with browser_navigate, which asks the person.`
  );
}

/**
 * Takes the browser again, since the lease may have passed on while an answer was awaited. A
 * navigation needs no more than that; any other action also needs the same tenure object, because
 * a new one means that other work may have come between.
 */
async function isAsPlanned(plan: BrowserCallPlan, tenure: Tenure): Promise<boolean> {
  const { connectionId, holder, tool, input, signal } = plan;
  const current = await takeBrowser(connectionId, holder, signal);
  if (!current) return false;
  // Opening an address does the same from any page.
  if (tool === 'browser_navigate') return true;
  await browserSession.refreshPages(connectionId);
  // Prices may move while an agent browses, but not under a last button.
  const compared = (targets: Targets) =>
    JSON.stringify(targets, (key, value: unknown) =>
      key === 'terms' && plan.decision !== 'force_ask' ? undefined : value,
    );
  // Suppose a price in `terms` goes from $48.00 to $480.00 and nothing else changes. With
  // 'force_ask' the two texts differ and the call is stopped; with 'auto' or 'ask' the key is
  // dropped on both sides and the call goes on.
  return (
    current === tenure &&
    browserSession.pageVersion(connectionId) === plan.pageVersion &&
    compared(await describeTargets(connectionId, tool, input)) === compared(plan.targets)
  );
}

/**
 * The order ranks the grounds. A click decided as 'ask' without the owner's own answer is
 * 'room_grant' in a room and 'approved' elsewhere; with the owner's answer it is 'approved' in
 * both.
 */
function basisOf({ tool, inRoom, decision }: BrowserCallPlan, byOwner: boolean): ActionBasis {
  if (!isBrowserActingTool(tool)) return 'read_only';
  if (byOwner) return 'approved';
  if (inRoom) return 'room_grant';
  return decision === 'auto' ? 'allowed_site' : 'approved';
}

/** Answers with the notes about downloads. */
async function afterCall(
  plan: BrowserCallPlan,
  basis: ActionBasis,
  { since }: Tenure,
  { result, isError }: Extract<BrowserCallOutcome, { ok: true }>,
): Promise<string[]> {
  const { connectionId, tool, holder, seq, task, targets } = plan;
  const resultText = result.flatMap((block) => (block.type === 'text' ? block.text : [])).join('\n');
  await browserSession.refreshPages(connectionId);
  const { pageUrl } = browserSession.getState(connectionId);
  // Takes the first line that is not empty and not a ### heading: "### Error", then "Timeout"
  // gives "Timeout". Masking comes before the cut to 200 characters, as a secret cut in half would
  // no longer be recognised.
  const [problem] = maskSecrets(resultText, task.secretsAccessed).match(/^(?!###).+/m) ?? [];
  const error = isError ? problem?.slice(0, MAX_ERROR_CHARS) : undefined;
  reportAction(plan, { status: isError ? 'error' : 'done', basis, pageUrl, error });

  if (isBrowserActingTool(tool)) {
    // Any other action may have moved the focus away from the field.
    browserSession.setLastTyped(connectionId, tool === 'browser_type' ? targets.element?.name : undefined);
    if (plan.recordRecipe) await recordRecipeEntry(plan, basis, isError ? undefined : resultText);
    if (pageUrl && !task.incognito && !showsDialog(resultText)) {
      const view = await takeScreenshot({ connectionId, holder: holder.id, seq }, pageUrl);
      if (view) report(plan, view);
    }
  }
  // The call itself is over by now, so a failure here is logged and its result still reaches the
  // agent.
  try {
    const downloading = { connectionId, holderId: holder.id, seq, resultText, pageUrl, task, since };
    const { events, notes } = await processDownloads(downloading);
    for (const event of events) report(plan, event);
    // A slow download is reported by a later call, which may only read.
    if (events.length > 0 && plan.recordRecipe && !isBrowserActingTool(tool)) {
      // An acting tool has made its entry above; the condition keeps it from being entered twice.
      await recordRecipeEntry(plan, basis, resultText);
    }
    return notes;
  } catch (err) {
    log.warn({ err }, 'processing browser downloads failed (non-fatal)');
    return [];
  }
}
