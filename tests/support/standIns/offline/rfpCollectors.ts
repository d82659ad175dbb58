/*
 * Plays a collector that searches one source with up to two words from the owner's products, one
 * search a turn, and then closes with a sentence. The first message is the briefing, which marks
 * the request as a collector's and names the products. The results of earlier searches are read
 * back out of the messages, so that replay can go on from there.
 */
import { bareToolName } from '#shared/toolNames.ts';
import type { ModelRequest, Part } from '../modelStandIns.ts';
import { listOf, textOf } from '../protocol.ts';
import { replay, type Work } from '../replay.ts';

const FILLERS = new Set(['sell', 'make', 'install', 'with', 'that', 'company', 'services', 'products']);

function* collect(tool: string, products: string): Work {
  // Takes words of four letters or more, once each and in their order: “We sell signs and banners”
  // leaves “signs” and “banners”.
  const words = [...new Set(products.toLowerCase().match(/\p{L}{4,}/gu))].filter(
    (word) => !FILLERS.has(word),
  );
  const queries = words.slice(0, 2).map((word) => (tool === 'web_search' ? `bids for ${word}` : word));
  for (const query of queries) yield [{ name: tool, input: { query } }];
  return `I searched for ${queries.join(' and ')}. What was found is saved for the assessment.`;
}

/** A collector of a scan for bids: it searches its source for the first two things that the owner sells. */
export function answerAsCollector({ body, tools }: ModelRequest): Part[] | undefined {
  const messages = listOf(body.messages);
  const briefing = textOf(messages[0]?.content);
  if (!briefing.includes('Collect procurement notices from these sources only')) return undefined;
  // The search made for bids goes first. The general web search is the second choice, and
  // collect() puts “bids for” before its words.
  const tool =
    tools.find((name) => bareToolName(name) === 'search_rfps') ?? tools.find((name) => name === 'web_search');
  if (!tool) return undefined;
  const results = messages
    .flatMap(({ content }) => listOf(content))
    .flatMap(({ type, content }) => (type === 'tool_result' ? textOf(content) : []));
  return replay(collect(tool, /^- \*\*products\*\*: (.*)/m.exec(briefing)?.[1] ?? ''), results);
}
