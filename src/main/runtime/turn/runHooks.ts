import { createLogger } from '#main/log/index.ts';
import type { TurnHooks } from './hooks.ts';
import { turnHooks } from './plugins.ts';
import type { Turn } from './turn.ts';

const log = createLogger('agent-runtime');

/** Lets every hook of a moment speak, in order. One that fails is logged and passed over. */
export async function runHooks(
  { signal }: Turn,
  moment: keyof TurnHooks,
  call: (hooks: TurnHooks) => unknown,
): Promise<void> {
  for (const hooks of turnHooks) {
    if (!hooks[moment]) continue;
    try {
      await call(hooks);
    } catch (err) {
      // What an abort cuts short has not failed.
      if (!signal.aborted) log.warn({ err, hook: hooks.name, moment }, 'Turn guard failed (non-fatal)');
    }
  }
}
