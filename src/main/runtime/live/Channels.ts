import type { AgentEventListener } from '#main/contracts/agents.ts';
import { createLogger } from '#main/log/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';

const log = createLogger('agent-runtime');

/** Delivers events at once, in the order of subscription. A listener that throws holds up nobody else. */
export class Channels {
  private readonly listeners = new Map<string, Set<AgentEventListener>>();

  on(channel: string, listener: AgentEventListener): void {
    let listening = this.listeners.get(channel);
    if (!listening) this.listeners.set(channel, (listening = new Set()));
    listening.add(listener);
  }

  off(channel: string, listener: AgentEventListener): void {
    const listening = this.listeners.get(channel);
    listening?.delete(listener);
    if (listening?.size === 0) this.listeners.delete(channel);
  }

  deliver(channel: string, event: AgentEvent, sequence: number): void {
    // Those who leave while it is delivered, or join, make no difference to it.
    for (const listener of Array.from(this.listeners.get(channel) ?? [])) {
      try {
        listener(event, sequence);
      } catch (err) {
        log.error({ err, channel, type: event.type }, 'A listener to agent events failed');
      }
    }
  }
}
