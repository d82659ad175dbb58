// What modules remember in a Map or a Set would reach from one test file into the next that shares its process. Plain
// JavaScript like `setupLoading.js`, and imported before any of those modules.
import { registerHooks } from 'node:module';

const MEMORY = /^(?:export )?const (\w+)(?:: [^=]+)? =\s+new (?:Map|Set)\b/gm;

const sources = new URL('../../src/', import.meta.url).href;
const memories = [];

/** Called at the end of each module that has any, when they hold what it begins with. */
globalThis.keepAsLoaded = (...loaded) => {
  for (const memory of loaded) memories.push({ memory, first: [...memory] });
};

/** Leaves every module with what it remembered when it was loaded. */
export function forgetRemembered() {
  for (const { memory, first } of memories) {
    memory.clear();
    for (const entry of first)
      if (memory instanceof Map) memory.set(...entry);
      else memory.add(entry);
  }
}

registerHooks({
  load(url, context, nextLoad) {
    const loaded = nextLoad(url, context);
    if (!url.startsWith(sources)) return loaded;
    const source = Buffer.from(loaded.source).toString();
    const names = Array.from(source.matchAll(MEMORY), ([, name]) => name);
    return names.length > 0 ? { ...loaded, source: `${source}\nkeepAsLoaded(${names.join()});` } : loaded;
  },
});
