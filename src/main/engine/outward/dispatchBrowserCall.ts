import {
  executeBrowserCall,
  restoreMaskedSecrets,
  type BrowserCallOutcome,
  type BrowserCallPlan,
} from '#main/browser/index.ts';
import type { AgentTask } from '#main/contracts/agents.ts';
import type { KnownOfCall } from '#shared/approval/index.ts';
import { formFields, isBrowserActingTool, opensAddress } from '#shared/browser/tools.ts';
import { hostOfUrl } from '#shared/webHosts.ts';
import { describeCall, type DispatchOptions, type PageRuling, type ToolArgs } from './connectionCall.ts';
import { dispatchCall } from './dispatchMcpToolCall.ts';

/** The browser plans the call and sees to the page; it leaves by the same way as any other. */
export function dispatchBrowserCall(
  connectionId: string,
  tool: string,
  input: ToolArgs,
  task: AgentTask,
  options: DispatchOptions,
): Promise<BrowserCallOutcome> {
  const { emit, trace, signal } = options;
  const unattended = options.whoIsThere?.canAsk === false;
  const { isGivenAddress = () => true } = options;
  const isOwnAddress =
    options.whoIsThere?.hasOutsideText === true &&
    typeof input.url === 'string' &&
    !isStartPage(input.url) &&
    !isGivenAddress(input.url);
  const browserCall = { connectionId, tool, input, task, emit, trace, signal, unattended, isOwnAddress };
  return executeBrowserCall(browserCall, (plan, lastCheck) => {
    // A password may have joined them just now.
    const secrets = task.secretsAccessed;
    const alwaysAsks = plan.decision === 'force_ask';
    const describe = () => {
      const call = describeCall(connectionId, tool, plan.input, { ...options, secrets });
      return {
        ...call,
        // The page's own rules say more.
        act: { ...call.act, target: 'known' as const },
        sideEffect: isBrowserActingTool(tool) ? call.sideEffect : ('external_read' as const),
        forceConfirm: call.forceConfirm || alwaysAsks,
        page: { ...rulingOf(plan), lastCheck },
      };
    };
    return dispatchCall(
      connectionId,
      describe,
      // An earlier question did not show what the page calls the element. After a failure the page is unknown.
      { ...options, secrets, approved: options.approved && !alwaysAsks, maxRetries: 0 },
    );
  });
}

/** Opening it tells nothing, if it is a website where agents may act. */
function isStartPage(address: string): boolean {
  const url = URL.parse(address);
  return url !== null && url.href === `${url.origin}/`;
}

/** More than these are prices of a catalogue, which say nothing about what a button costs. */
const MOST_AMOUNTS = 6;

/** Where it happens, what the fields are called there, and what stands beside a button that commits to something. */
function knownOfPage({ tool, input, pageUrl, decision, targets }: BrowserCallPlan): KnownOfCall {
  const site = opensAddress(tool, input) ? undefined : hostOfUrl(pageUrl ?? '');
  const terms: unknown = decision === 'force_ask' && JSON.parse(targets.element?.terms ?? 'null');
  const amounts = [...new Set(Array.isArray(terms) && Array.isArray(terms[2]) ? terms[2].map(String) : [])];
  const fields = formFields(input).flatMap(({ target }, place) => {
    const name = targets.fields?.[place]?.name;
    return name ? [[String(target), name]] : [];
  });
  return {
    about: [
      ...(site ? [{ label: 'Website', text: site }] : []),
      ...(amounts.length > 0 && amounts.length <= MOST_AMOUNTS
        ? [{ label: 'Amounts shown', text: amounts.join('\n') }]
        : []),
    ],
    ...(fields.length > 0 && { names: Object.fromEntries(fields) }),
  };
}

function rulingOf(plan: BrowserCallPlan): Omit<PageRuling, 'lastCheck'> {
  const { tool, input, masked, decision, reason, offSiteHost, settings, targets, pageUrl, task } = plan;
  const elementName = (targets.element ?? targets.focus)?.name;
  const commits = decision === 'force_ask' && !opensAddress(tool, input);
  return {
    isAllowed: decision === 'auto',
    reason,
    masked,
    unmask: (edited) => restoreMaskedSecrets(edited, input, task.secretsAccessed),
    card: {
      allowedHosts: settings.allowedHosts,
      ...(offSiteHost && { offSiteHost }),
      ...(elementName && { elementName }),
      known: knownOfPage(plan),
    },
    // Refs, the agent's words and a cart's number in the address are others each time the page is opened.
    commit: commits ? { element: elementName ?? masked.element, website: plan.host ?? pageUrl } : undefined,
  };
}
