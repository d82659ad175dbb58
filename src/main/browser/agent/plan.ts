/*
 * Turns a browser call into a plan: what to send, what to show, what was decided and on which
 * state of the page. `describeTargets` asks the page about the elements involved, and
 * `planBrowserCall` joins that with the settings, the session state and the masked arguments to
 * get a decision. Input with passwords and its masked form travel side by side and must not be
 * swapped. The plan also feeds the audit events and the text of a refusal.
 */
import { mcpBridge } from '#main/connections/index.ts';
import type { AgentTask } from '#main/contracts/agents.ts';
import { timestamp } from '#main/db/index.ts';
import type { ToolExecutionContext } from '#main/tools/index.ts';
import {
  browserActionDecision,
  describeBrowserAction,
  formFields,
  hostOfUrl,
  refOf,
  type BrowserDecision,
  type BrowserDecisionRequest,
  type ElementDescription,
} from '#shared/browser/index.ts';
import type { AgentEventOf } from '#shared/schemas/agentEvent.ts';
import { readBrowserSettings, type BrowserSettings } from '../host/settings.ts';
import { browserSession } from '../session/BrowserSession.ts';
import type { LeaseHolder } from '../session/Lease.ts';
import { maskSecrets, type Secrets } from './masking.ts';

export type BrowserArgs = Record<string, unknown>;

/**
 * Tools that act on one element named by a ref. Forms and key presses are described in their own
 * way below.
 */
const DESCRIBED_TOOLS = new Set(['browser_click', 'browser_type', 'browser_select_option', 'browser_drag']);

/** The label of a password from the saved sign-ins, bare or as the turn's marker. */
export const SIGN_IN_SECRET = /^(\[REDACTED:)?browser-sign-in-.+\.password\]?$/;

/** One call of a browser tool, as the agent has made it. */
export interface BrowserCall extends Pick<ToolExecutionContext, 'emit' | 'trace' | 'signal'> {
  connectionId: string;
  /** The bare name. */
  tool: string;
  /**
   * As the agent wrote it. In a plan the field of the same name holds the filled input instead.
   */
  input: BrowserArgs;
  task: AgentTask;
  unattended: boolean;
  isOwnAddress?: boolean | undefined;
}

/** What the page itself says of the elements that a call acts on. */
export interface Targets {
  /**
   * `null` means that there was no ref or nothing was found for it; a missing key means that the
   * tool is not described in this way. `refusalOf` depends on the difference.
   */
  element?: ElementDescription | null;
  fields?: (ElementDescription | null)[];
  focus?: ElementDescription | null;
}

export interface BrowserCallPlan extends BrowserCall, BrowserDecision {
  /** With the saved credentials put in: what is dispatched. */
  input: BrowserArgs;
  /** What is shown and decided on. */
  masked: BrowserArgs;
  settings: BrowserSettings;
  /**
   * Compared again after the approval, to notice that the page has changed since the plan.
   */
  pageVersion: number;
  pageUrl: string | null;
  targets: Targets;
  inRoom: boolean;
  holder: LeaseHolder;
  recordRecipe: boolean;
  /**
   * True for any known secret in the input. The decision gets a narrower flag, which also requires
   * a saved sign-in password.
   */
  typedSecret: boolean;
  seq: number;
  labels: { running: string; done: string };
  host: string | undefined;
}

export const ROOM_RUN_LABEL = 'a room run';

/** A chat's helper has no run or chat of its own. */
export const holderOf = ({ runId, sessionId, parentScopeId, roomScope }: AgentTask): LeaseHolder => ({
  id: runId ?? sessionId ?? parentScopeId ?? 'adhoc',
  label: roomScope ? ROOM_RUN_LABEL : 'another chat',
});

/**
 * Runs once for the plan and again after the approval, and the two answers are compared as JSON.
 * Anything that varies by itself in here would make a call look as if its page had changed.
 */
export async function describeTargets(
  connectionId: string,
  tool: string,
  args: BrowserArgs,
): Promise<Targets> {
  const describe = async (target: BrowserArgs) => {
    const ref = refOf(target);
    return ref ? browserSession.describeElement(connectionId, { ref }) : null;
  };
  if (DESCRIBED_TOOLS.has(tool)) return { element: await describe(args) };
  if (tool === 'browser_fill_form') return { fields: await Promise.all(formFields(args).map(describe)) };
  if (tool !== 'browser_press_key') return {};
  // A key press names no element, so what has the focus is what the key will reach.
  return { focus: await browserSession.describeElement(connectionId, { focus: true }) };
}

/** `input`: the call's arguments with the saved credentials put in. */
export function planBrowserCall(call: BrowserCall, input: BrowserArgs, targets: Targets): BrowserCallPlan {
  const { connectionId, tool, task, unattended, isOwnAddress } = call;
  const secrets = task.secretsAccessed;
  const settings = readBrowserSettings(connectionId);
  const { pageUrl } = browserSession.getState(connectionId);
  const pageHosts = browserSession.pageHosts(connectionId);
  const masked = maskSecrets(input, secrets);
  // Masking changes the text only where a secret is found. Input with a password therefore differs
  // from its masked form, and input without any gives the same JSON.
  const typedSecret = JSON.stringify(masked) !== JSON.stringify(input);
  const inRoom = task.roomScope !== undefined;
  return {
    ...call,
    ...decide({
      ...targets,
      tool,
      args: masked,
      typedSecret: typedSecret && holdsSignIn(input, secrets),
      allowed: settings.allowedHosts,
      actOnAllowed: settings.actOnAllowed,
      pageHosts,
      lastTypedElement: browserSession.lastTyped(connectionId),
      unattended,
      isOwnAddress,
      startedByItself: task.startedByItself,
    }),
    input,
    masked,
    settings,
    pageVersion: browserSession.pageVersion(connectionId),
    pageUrl,
    targets,
    inRoom,
    holder: holderOf(task),
    recordRecipe: inRoom && task.runId !== undefined,
    typedSecret,
    seq: browserSession.nextSeq(),
    // As the agent wrote them, where a reference stands for a password of any length.
    labels: describeBrowserAction(tool, maskSecrets(call.input, secrets)),
    host: hostOf(masked.url) ?? hostOf(pageUrl) ?? pageHosts[0],
  };
}

const hostOf = (url: unknown) => (typeof url === 'string' ? hostOfUrl(url) : undefined);

/**
 * "Approve all" and a room's grant answer an `ask`. With the stricter setting they must not come to answer what
 * always asks with the milder one.
 */
function decide(request: BrowserDecisionRequest): BrowserDecision {
  // If the strict setting gives 'ask' where the mild one gives 'force_ask', the latter stands, and
  // a room's grant cannot answer it. In the other cases the actual setting decides.
  const mild = browserActionDecision({ ...request, actOnAllowed: true });
  return mild.decision === 'force_ask' ? mild : browserActionDecision(request);
}

function holdsSignIn(input: BrowserArgs, secrets: Secrets | undefined): boolean {
  // Compares the values as JSON writes them: a password a"b stands in the text as a\"b, and
  // `slice` drops the outer quotes. An empty value is skipped, since it would be found in any
  // text.
  const text = JSON.stringify(input);
  return [...(secrets ?? [])].some(
    ([value, label]) =>
      value && SIGN_IN_SECRET.test(label) && text.includes(JSON.stringify(value).slice(1, -1)),
  );
}

export type ActionBasis =
  | 'read_only'
  | 'allowed_site'
  | 'approved'
  | 'room_grant'
  | 'replayed'
  | 'refused'
  | 'hand_off'
  | 'took_over';

export interface ActionPatch {
  status: 'running' | 'done' | 'error';
  basis: ActionBasis;
  pageUrl?: string | null | undefined;
  error?: string | undefined;
}

type Action = Pick<
  BrowserCallPlan,
  'connectionId' | 'holder' | 'seq' | 'tool' | 'labels' | 'decision' | 'host'
>;

/**
 * `host`, `pageUrl` and `error` are left out when they are empty, not written as null. `seq` ties
 * together the events of one call.
 */
export function actionEvent(
  { connectionId, holder, seq, tool, labels, decision, host }: Action,
  { status, basis, pageUrl, error }: ActionPatch,
  at = timestamp(),
): AgentEventOf<'browser_action'> {
  return {
    type: 'browser_action',
    connectionId,
    holder: holder.id,
    seq,
    tool,
    runningLabel: labels.running,
    doneLabel: labels.done,
    status,
    decision,
    basis,
    ...(host && { host }),
    ...(pageUrl && { pageUrl }),
    ...(error && { error }),
    at,
  };
}

export function refusalMessage({ connectionId, reason, offSiteHost, settings }: BrowserCallPlan): string {
  const noOtherWay = 'Do not look for another way in.';
  // Without an off-site host there is no website to add to the list, so the plan's reason is told
  // in place of the advice below.
  if (!offSiteHost) return `${reason ?? 'That page cannot be opened.'} ${noOtherWay}`;
  const list = settings.allowedHosts.join(', ') || 'none yet';
  const name = mcpBridge.connectionDisplayName(connectionId);
  return `${offSiteHost} is not in this browser's allowed websites (${list}), and nobody is here to approve it. Tell the person which website you need; they can add it under Settings > Connections > ${name} > Allowed websites, or approve it the next time they are here. ${noOtherWay}`;
}
