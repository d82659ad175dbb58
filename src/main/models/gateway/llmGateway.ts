/*
 * Takes a model call, picks the provider for it and passes the provider's chunks on, keeping
 * account of cost and outcome on the way. `stream` first settles the route and checks the
 * pictures, and only then reserves budget in the room, so a call refused by those checks holds
 * nothing. Text is repaired just before it is sent. Whether the call completes, fails, is aborted
 * or is no longer read, the `finally` in `stream` ends the request and settles what was reserved.
 */
import { roomBudgets, type SettleCall } from '#main/contracts/models.ts';
import { createLogger } from '#main/log/index.ts';
import { isManagedRouteAvailable } from '../callAccess.ts';
import { computeCost } from '../catalog/computeCost.ts';
import { classifyError } from '../errors/classifyError.ts';
import { ModelCallError } from '../errors/ModelCallError.ts';
import { getApiKey } from '../keys/apiKeys.ts';
import { resolveUsageAttribution } from '../usage/usageAttribution.ts';
import { ImagesUnavailableError, ModelUnavailableError } from './ModelUnavailableError.ts';
import { ManagedProvider, ownKeyProviders, type OwnKeyProviderId, vendorOf } from './providers.ts';
import type { LlmProvider, LlmStreamChunk, LlmStreamRequest, LlmUsage } from './types.ts';
import { noteOutcome } from './vendorOutcomes.ts';

const log = createLogger('model-gateway');

/** How a provider's models can be reached now. */
export type ProviderState = 'own_key' | 'account' | 'not_configured';

/** The provider whose list holds the model. */
export function getProviderForModel(model: string): string | null {
  // The providers with keys are searched first, so a model that is also in the account's list is
  // reported under its vendor's name.
  return [...ownKeyProviders, ManagedProvider].find(({ models }) => models.includes(model))?.name ?? null;
}

/** The owner's own key wins; without one the call goes through the account. */
function routeOf({ model, newKey }: LlmStreamRequest): LlmProvider {
  const own = ownKeyProviders.find(({ models }) => models.includes(model));
  // A `newKey` in the request takes precedence over the stored one, which is then not looked up.
  if (own && (newKey ?? getApiKey(own.name))) return own;
  // A model of a known vendor without a key goes to the account too. Whether the account can be
  // used is not checked here.
  if (own || ManagedProvider.models.includes(model)) return ManagedProvider;
  throw new ModelUnavailableError(
    `No AI provider serves the model "${model}" any more. Choose another model in Settings.`,
  );
}

function checkImages({ model, images = [] }: LlmStreamRequest): void {
  if (images.length === 0) return;
  // A model without a known vendor counts as one that takes no pictures.
  const { imageTypes = [] } = vendorOf(model) ?? {};
  if (imageTypes.length === 0) {
    throw new ImagesUnavailableError('The AI model in use cannot look at pictures.');
  }
  const refused = images.find(({ mimeType }) => !imageTypes.includes(mimeType));
  if (refused) {
    throw new ImagesUnavailableError(
      `The AI model cannot read pictures of the type ${refused.mimeType}. JPEG and PNG work.`,
    );
  }
}

/** Whatever asks a model in the course of a room's run, be it the agent, a judge or a tool, spends that room's budget. */
function reserveInRoom(request: LlmStreamRequest): SettleCall | undefined {
  const { usageType } = request;
  const { roomId, runId } = resolveUsageAttribution({ ...(usageType && { usageType }) });
  // Calls outside a room's run reserve nothing, and `stream` then has nothing to settle.
  return roomId && runId ? roomBudgets.reserveForCall(runId, request) : undefined;
}

function settleInRoom(
  settle: SettleCall,
  model: string,
  usage: LlmUsage | undefined,
  wasRefused: boolean,
): void {
  const cost =
    usage &&
    computeCost(
      model,
      usage.inputTokens,
      usage.outputTokens,
      usage.cacheCreationInputTokens,
      usage.cacheReadInputTokens,
    );
  try {
    // A refused call without a known cost is settled as 0. Otherwise an unknown cost is passed as
    // `null`, because 0 would claim that the call was free.
    settle(cost ?? (wasRefused ? 0 : null));
  } catch (err) {
    log.warn({ err }, 'The cost of a call was not settled; its room goes on holding what was set aside');
  }
}

async function* stream(request: LlmStreamRequest): AsyncGenerator<LlmStreamChunk> {
  // Ends the request also when the caller simply stops reading.
  const abandoned = new AbortController();
  const signal = AbortSignal.any([abandoned.signal, ...(request.signal ? [request.signal] : [])]);
  // Holds the interim count until the final usage arrives. If it is still set at the end, the call
  // did not complete its report.
  let unreported: LlmUsage | undefined;
  let reported: LlmUsage | undefined;
  let settle: SettleCall | undefined;
  let hasAnswered = false;
  let wasRefused = false;
  const onUsageSoFar = (usage: LlmUsage) => void (unreported = usage);
  try {
    // A call that was aborted beforehand stops here, before it reserves anything.
    signal.throwIfAborted();
    const provider = routeOf(request);
    checkImages(request);
    settle = reserveInRoom(request);
    for await (const chunk of provider.stream({ ...withWellFormedText(request), signal, onUsageSoFar })) {
      // Success is noted once, with the first chunk, and not again for the rest of the answer.
      if (!hasAnswered) noteOutcome(request.model, true);
      hasAnswered = true;
      if (chunk.type === 'usage') [reported, unreported] = [chunk, undefined];
      yield chunk;
    }
  } catch (error) {
    // Whatever the vendor's library throws after an abort is replaced by the reason for the abort,
    // and is not counted as a failure of the vendor.
    if (signal.aborted) throw abortErrorOf(signal);
    // A vendor that is out of reach or turns the call away charges nothing.
    wasRefused = !hasAnswered && !(error instanceof ModelCallError && error.midAnswer);
    if (error instanceof ModelCallError || error instanceof ModelUnavailableError) {
      error.model = request.model;
      noteOutcome(request.model, false);
    }
    throw error instanceof ModelCallError ? classifyError(error, 'model') : error;
  } finally {
    abandoned.abort();
    // The final usage wins; a call that was cut short is settled with the last interim count.
    if (settle) settleInRoom(settle, request.model, reported ?? unreported, wasRefused);
    if (unreported) request.onUnfinished?.(unreported);
  }
}

function abortErrorOf({ reason }: AbortSignal): Error {
  // A plain `abort()` already carries an `AbortError`, which passes unchanged. A string such as
  // `llm-stream-idle-timeout` is wrapped in one and appears in its message.
  return reason instanceof Error
    ? reason
    : new DOMException(`The model call was stopped (${String(reason)}).`, 'AbortError');
}

function getProviderStatus(): Record<OwnKeyProviderId, ProviderState> {
  const stateOf = (provider: OwnKeyProviderId): ProviderState => {
    if (getApiKey(provider)) return 'own_key';
    return isManagedRouteAvailable() ? 'account' : 'not_configured';
  };
  return { anthropic: stateOf('anthropic'), google: stateOf('google'), openai: stateOf('openai') };
}

/** Every model call goes through here, whoever serves the model. */
export const llmGateway = { stream, getProviderStatus };

/** A text cut in the middle of an emoji is no valid JSON to the vendors, and would fail every later call. */
function withWellFormedText(request: LlmStreamRequest): LlmStreamRequest {
  return {
    ...request,
    systemPrompt: request.systemPrompt?.toWellFormed(),
    messages: request.messages.map((message) => ({
      ...message,
      content: message.content.toWellFormed(),
      ...(message.toolResults && {
        toolResults: message.toolResults.map((answer) => ({
          ...answer,
          result: answer.result.toWellFormed(),
        })),
      }),
    })),
  };
}
