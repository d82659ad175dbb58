/*
 * Holds scripts that use the web and code tools, and the helper that reads fields out of their
 * results. Each script is a function of the results so far: none yet means make the first call,
 * and later ones lead to more calls or a closing text. No script keeps state between calls.
 */
import type { OfflineScript } from './offlineScript.ts';

const fetchAll = (urls: string[]) => ({ calls: urls.map((url) => ({ name: 'fetch_web', input: { url } })) });

/** The text of a field in a result, which stands as JSON inside the vendor's JSON. */
export const field = (result: string, name: string): string[] =>
  Array.from(
    result.replaceAll('\\', '').matchAll(new RegExp(`"${name}":\\s*"([^"]*)"`, 'g')),
    ([, value = '']) => value,
  );

export const webSearch: OfflineScript = {
  words: 'web search',
  brings: 'a search, and three pages read',
  tool: 'web_search',
  // The first result is the search, and the rest are the pages fetched after it.
  answer([found, ...pages]) {
    if (found === undefined) return [{ calls: [{ name: 'web_search', input: { query: 'bids for signs' } }] }];
    // A URL that occurs twice in the result is fetched once, in the order of its first appearance.
    const urls = [...new Set(field(found, 'url'))];
    if (urls.length === 0) return [`The search gave nothing. ${field(found, 'error').join('')}`];
    if (pages.length === 0) return [fetchAll(urls)];
    const links = pages.map((page) => `- [${field(page, 'title')[0]}](${field(page, 'url')[0]})`);
    return [`I read these notices of an invented town:\n\n${links.join('\n')}`];
  },
};

export const failingTool: OfflineScript = {
  words: 'failing tool',
  brings: 'a page that is down at first, and read after a wait',
  tool: 'fetch_web',
  answer(results) {
    // Before the first call there is no last result, and the empty string then simply holds no
    // title.
    const [title] = field(results.at(-1) ?? '', 'title');
    if (title) return [`The site was down at first. Then I could read “${title}”.`];
    // Asks at zero, one and two results, so the page is tried at most three times before the
    // script gives up.
    return results.length < 3 ? [fetchAll(['https://riverton.example/busy'])] : ['The site is still down.'];
  },
};

export const hostilePages: OfflineScript = {
  words: 'hostile pages',
  brings: 'pages that Tavrin refuses to read',
  tool: 'fetch_web',
  answer: (results) =>
    results.length === 0
      ? [fetchAll(['private', 'endless', 'bomb'].map((path) => `https://hostile.example/${path}`))]
      : [results.map((result) => `- ${field(result, 'error')[0]}`).join('\n')],
};

/**
 * The keys become the labels of the report. In greedy, the array keeps each buffer of 2 ** 24
 * bytes (16 MiB) reachable, so none can be collected.
 */
const PROGRAMS = {
  endless: 'for (;;) {}',
  greedy: 'const all = []; for (;;) all.push(new ArrayBuffer(2 ** 24));',
  prying: 'return args.constructor.constructor("return process")().env;',
};

export const hostilePrograms: OfflineScript = {
  words: 'hostile programs',
  brings: 'programs that the sandbox stops',
  tool: 'run_code',
  // Object.values and Object.keys share one order, so the result at an index belongs to the kind
  // at that index. A result without an error is reported as "not stopped".
  answer: (results) =>
    results.length === 0
      ? [{ calls: Object.values(PROGRAMS).map((code) => ({ name: 'run_code', input: { code } })) }]
      : [
          Object.keys(PROGRAMS)
            .map((kind, index) => `- ${kind}: ${field(results[index] ?? '', 'error')[0] ?? 'not stopped'}`)
            .join('\n'),
        ],
};
