/*
 * Plays a model in Anthropic's form by reading briefings with regular expressions. answerAsBriefed
 * answers a judgment request at once; for a briefing it parses the plan and hands the agent's work
 * to replay, along with the tool results so far. That work is a generator that yields tool calls
 * and continues with their texts, and each step's output is kept for later steps to draw on. Each
 * request builds a new agent from its messages, so the same results must lead to the same calls.
 */
import { isRecord } from '#shared/isRecord.ts';
import { bareToolName } from '#shared/toolNames.ts';
import type { ModelRequest, Part } from '#tests/support/standIns/modelStandIns.ts';
import { listOf, textOf, withoutNotes, type Json } from '#tests/support/standIns/protocol.ts';
import { replay, type Work } from '#tests/support/standIns/replay.ts';

// A model that knows what each tool takes, and of the work nothing but what its request says. What a briefing does
// not name is not done, and a tool that is not on offer ends the work.

interface Step {
  /** The step's lines, without its fixed inputs. */
  text: string;
  /** Those that it names, its own among them, in the order in which it does. */
  tools: string[];
  /**
   * Inputs that the plan fixes, from the "use exactly" line and the fenced blocks; values that are
   * not JSON stay text.
   */
  exact: Json;
  /**
   * The step is an index from 0, one less than the number in the plan; the target may be a member,
   * as in `inputs.found`.
   */
  wires: { to: string; step: number; from: string }[];
}

/**
 * Captures an input's name and the fenced text below it. The lazy [^]*? spans line breaks but
 * stops at the first closing fence.
 */
const FIXED_BLOCK = / {3}- use `(\w+)` exactly as written below.*\n {5}```\n([^]*?)\n {5}```/g;

const parsed = (text: string): unknown => {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
};

function readPlan(briefing: string): Step[] {
  // The section has to be followed by another heading. Without a match the empty text still gives
  // one step, with no tools.
  const plan = /^## Plan\n\n([^]*?)\n\n## /m.exec(briefing)?.[1] ?? '';
  return plan.split(/\n(?=\d+\. )/).map((lines) => {
    const text = lines.replaceAll(FIXED_BLOCK, '');
    // Splits only at commas that a new name follows: `limit = 5, query = "a, b"` gives limit 5 and
    // query `a, b`.
    const pairs = /- use exactly: (.*)/.exec(text)?.[1]?.split(/, (?=\w+ = )/) ?? [];
    const exact = [
      ...pairs.map((pair) => pair.split(' = ')),
      ...Array.from(lines.matchAll(FIXED_BLOCK), (block) => block.slice(1)),
    ].map(([name, value = '']) => [name, parsed(value.trim())]);
    const [goal = ''] = text.split('\n   - ');
    const own = /\(tool: `(\S+)`\)/.exec(goal)?.slice(1) ?? [];
    // Finds names by their underscores, as in filter_unseen. A step's own tool can match here
    // again, so the list may hold it twice.
    const named = goal.match(/\b[a-z]+(?:_[a-z]+)+\b/g) ?? [];
    const wires = text.matchAll(/`(\S+)` comes from step (\d+)'s `(\S+)`/g);
    return {
      text,
      tools: [...own.map(bareToolName), ...named.map(bareToolName)],
      exact: Object.fromEntries(exact) as Json,
      wires: Array.from(wires, ([, to = '', step, from = '']) => ({ to, step: Number(step) - 1, from })),
    };
  });
}

/** Fills each `{{record.x}}` and `{{derived:x}}` from the record. */
const filled = (template: unknown, record: Json): Json =>
  JSON.parse(JSON.stringify(template), (_, value: unknown) => {
    // Only a string that is a placeholder as a whole is replaced, and the value keeps its type:
    // `{{derived:score}}` becomes the number 85. A name that the record lacks gives undefined,
    // which makes JSON.parse drop the property.
    const name = typeof value === 'string' && /^\{\{(?:record\.|derived:)(\w+)\}\}$/.exec(value)?.[1];
    return name ? record[name] : value;
  }) as Json;

/**
 * Works through the plan of one briefing. Each finished step adds exactly one output, in plan
 * order, because the wires find their source by index. Remarks collect what a search left out and
 * are added to the closing answer.
 */
class Agent {
  readonly #briefing: string;
  readonly #system: string;
  readonly #offered: string[];
  /** What each step has produced. */
  readonly #outputs: Json[] = [];
  readonly #remarks: string[] = [];

  constructor(briefing: string, system: string, offered: string[]) {
    this.#briefing = briefing;
    this.#system = system;
    this.#offered = offered;
  }

  *work(): Work {
    for (const step of readPlan(this.#briefing)) {
      const input = { ...step.exact };
      for (const { to, step: source, from } of step.wires) {
        const value = this.#outputs[source]?.[from];
        if (!Array.isArray(value)) throw new Error(`Step ${source + 1} gave no list "${from}"`);
        const [name = '', member] = to.split('.');
        // Copies the object before setting the member, so wires to `inputs.a` and `inputs.b` both
        // land in inputs and the step's fixed values stay unchanged.
        input[name] = member ? { ...(input[name] as Json), [member]: value } : value;
      }
      const output = yield* this.#carryOut(step, input);
      this.#outputs.push(output);
      // The first list in the output stands for the step's records; an output without a list does
      // not end the work early.
      const records = Object.values(output).find(Array.isArray);
      if (step.text.includes('skip the remaining steps') && records?.length === 0) {
        return ['Nothing is new.', ...this.#remarks].join(' ');
      }
    }
    return ['All is done.', ...this.#remarks].join(' ');
  }

  *#call(tool: string, input: Json): Work<Json> {
    // Plans are compared by bare tool names, but the call must use the name as it was offered.
    const name = this.#offered.find((offered) => bareToolName(offered) === tool);
    if (!name) throw new Error(`${tool} is not on offer`);
    const [text = ''] = yield [{ name, input }];
    const result = parsed(text);
    // Callers get an object in each case: a JSON array is reduced to its text, and an answer that
    // is no JSON object is wrapped as it is.
    if (Array.isArray(result)) return { text: textOf(result) };
    if (!isRecord(result)) return { text };
    if (result.error) throw new Error(`${tool} failed: ${text}`);
    // A source that failed becomes a remark and the work goes on, unlike an error of the whole
    // call.
    for (const { source } of listOf(result.errors)) this.#remarks.push(`${String(source)} was not searched.`);
    return result;
  }

  /** The records of a search, also where only a note comes back that says where they were put. */
  *#search(tool: string, input: Json, list: string): Work<Json[]> {
    const result = yield* this.#call(tool, input);
    if (!isRecord(result.staged)) return listOf(result[list]);
    // Nothing was put away, so the query for the records is spared.
    if (result.staged.count === 0) return [];
    const { records } = yield* this.#call('query_records', { collection: result.staged.collection });
    return listOf(records).map(({ fields }) => fields as Json);
  }

  /**
   * Reads a line such as `- **products**: valves` and gives `valves`, or undefined if the briefing
   * has no such line.
   */
  #runInput = (name: string) => new RegExp(`^- \\*\\*${name}\\*\\*: (.*)`, 'm').exec(this.#briefing)?.[1];

  /**
   * The step must say where the product is found: in the run input, which goes first, or in the
   * scoring guideline, whose "We sell" sentence is looked up in the system text.
   */
  #product({ text }: Step): string {
    const given = text.includes('run input "products"') ? this.#runInput('products') : undefined;
    const product =
      given ?? (text.includes('scoring guideline') && /We sell (\w+)\./.exec(this.#system)?.[1]);
    if (!product) throw new Error('Nothing says what the owner sells');
    return product;
  }

  *#carryOut(step: Step, input: Json): Work<Json> {
    const { text, tools } = step;
    const [tool = ''] = tools;
    // These two cases go by the step's wording and must come before the switch, which looks only
    // at the first tool.
    if (/[Ss]ave .*\bdocument\b/.test(text)) return yield* this.#writeDocument(step);
    if (text.includes('ticker')) return yield* this.#readTickers(step);
    switch (tool) {
      case 'search_rfps':
        return { results: yield* this.#search(tool, { query: this.#product(step) }, 'results') };
      case 'web_search':
        return yield* this.#searchWeb(step, input);
      case 'gmail_search': {
        const { text: found } = yield* this.#call(tool, input);
        // The answer is plain text, so a mail is recognised by four successive lines in just this
        // order.
        const lines = String(found).matchAll(/Message ID: (.*)\nThread ID: (.*)\nFrom: (.*)\nSubject: (.*)/g);
        const mails = Array.from(lines, ([, messageId, threadId, sender, subject]) => {
          return { messageId, threadId, sender, subject };
        });
        return { results: mails };
      }
      case 'gmail_read': {
        const results = [];
        for (const mail of listOf(input.items)) {
          // The answer is spread last, so its fields replace those of the same name from the
          // search.
          results.push({ ...mail, ...(yield* this.#call(tool, { messageId: mail.messageId })) });
        }
        return { results };
      }
      case 'stage_record':
        return yield* this.#stageMails(step, input);
      case 'llm_judgment':
        return yield* this.#judge(step, input);
      case 'filter_unseen':
        return yield* this.#filter(step, input);
      default: {
        if (!tool.startsWith('get_')) return yield* this.#call(tool, input);
        // The set keeps a report that is named twice from being fetched twice.
        const reports = new Set(tools.filter((name) => /^(?:get|search)_/.test(name)));
        for (const report of reports) yield* this.#call(report, { params: {} });
        return {};
      }
    }
  }

  *#searchWeb(step: Step, { query }: Json): Work<Json> {
    if (step.tools.includes('resolve_procurement_domains')) {
      yield* this.#call('resolve_procurement_domains', { location: this.#runInput('location') });
    }
    // The product is looked up even if the query has no placeholder, so a step that gives no
    // source for it throws here.
    const words = String(query).replace(/\{\{.*\}\}/, this.#product(step));
    const hits = yield* this.#search('web_search', { query: words }, 'hits');
    for (const { url } of step.tools.includes('fetch_web') ? hits : []) {
      yield* this.#call('fetch_web', { url });
    }
    return { hits };
  }

  *#stageMails({ text, exact }: Step, { results }: Json): Work<Json> {
    const [, priority, score] = /priority "([^"]+)" and score (\d+)/.exec(text) ?? [];
    const address = /url \("([^"]+)"/.exec(text)?.[1];
    // Only mails with a question mark in their text are staged.
    for (const mail of listOf(results).filter((each) => String(each.text).includes('?'))) {
      const url = `${address}${String(mail.threadId)}`;
      const judged = { priority, score: Number(score), whyItMatters: 'It asks.', suggestedAction: 'Reply' };
      yield* this.#call('stage_record', filled(exact, { ...mail, ...judged, title: mail.subject, url }));
    }
    return {};
  }

  *#judge({ text }: Step, { inputs, ...input }: Json): Work<Json> {
    const goal = text.split(' (tool: ')[0];
    const where = parsed(/takes where (\{.*?\})/.exec(text)?.[1] ?? '{}');
    // Staged records are described by a filter instead of being sent along; otherwise the wired
    // lists go with the request.
    const data = text.includes('the records are staged') ? { where } : { inputs };
    const { results: answer } = yield* this.#call('llm_judgment', { goal, ...input, ...data });
    const results = listOf(isRecord(answer) ? answer.items : answer);
    const [, names, collection] = /record's (.*) with stage_record: collection "(\w+)"/.exec(text) ?? [];
    // Without a sentence that says which fields to save, the results are returned but not staged.
    for (const record of names ? results : []) {
      const fields = Object.fromEntries(names?.split(', ').map((name) => [name, record[name]]) ?? []);
      yield* this.#call('stage_record', { collection, key: record.key, fields, merge: true });
    }
    return { results };
  }

  *#filter({ text }: Step, input: Json): Work<Json> {
    const least = /scored (\d+) or more/.exec(text)?.[1];
    // Without a "scored N or more" each item passes. With 50, an item scored 85 stays and one
    // scored 20 goes.
    const items = listOf(input.items).filter(({ score }) => !least || Number(score) >= Number(least));
    const unseen = listOf((yield* this.#call('filter_unseen', { ...input, items })).unseen);
    // Taken from the items that passed the score, so those below it are not counted as seen.
    const seen = items.filter(({ key }) => !unseen.some((item) => item.key === key));
    const collection = /collection = "(\w+)"/.exec(this.#briefing)?.[1];
    for (const { key } of text.includes('seen before to null') ? seen : []) {
      yield* this.#call('stage_record', { collection, key, fields: { score: null }, merge: true });
    }
    return { unseen };
  }

  *#readTickers(step: Step): Work<Json> {
    const tickers = this.#runInput('tickers')?.split(/[, ]+/);
    if (!tickers) throw new Error('Nothing says which tickers to track');
    const answers: Json = {};
    for (const ticker of tickers) {
      const answer = yield* this.#call(step.tools[0] ?? '', { symbol: ticker });
      // Each ticker maps to its unseen articles if the step also filters, otherwise to the whole
      // answer.
      answers[ticker] = step.tools.includes('filter_unseen')
        ? (yield* this.#call('filter_unseen', { ...streamOf(step), items: answer.articles })).unseen
        : answer;
    }
    return answers;
  }

  *#writeDocument(step: Step): Work<Json> {
    const title = /titled? "([^"]+)"/.exec(step.text)?.[1];
    let content: unknown = 'The books are in order.';
    // Goes by position: a stock brief needs the first three steps to have given quotes, ratings
    // and news, each keyed by ticker.
    const [quotes = {}, ratings = {}, news = {}] = this.#outputs;
    if (step.tools.includes('render_opportunities_digest')) {
      ({ content } = yield* this.#call('render_opportunities_digest', { title }));
    } else if (step.tools.includes('render_stock_brief')) {
      const packId = /packId "([^"]+)"/.exec(step.text)?.[1];
      const tickers = Object.entries(quotes).map(([ticker, quote]) => {
        return { ticker, quote, ratings: ratings[ticker], articles: news[ticker] };
      });
      ({ content } = yield* this.#call('render_stock_brief', { packId, title, tickers }));
    }
    const payload = { name: title, type: 'document', content };
    const saved = yield* this.#call('output', { kind: 'artifact', payload });
    if (!saved.id) throw new Error(`Nothing was saved: ${JSON.stringify(saved)}`);
    // Comes after the check of the saved id, so articles of a document that was not saved are not
    // marked.
    if (step.tools.includes('mark_seen')) {
      yield* this.#call('mark_seen', { ...streamOf(step), items: Object.values(news).flat() });
    }
    return saved;
  }
}

function streamOf({ text }: Step): Json {
  const [, stream, keyField] = /stream "([^"]+)", keyField "(\w+)"/.exec(text) ?? [];
  return { stream, keyField };
}

/** The model behind `llm_judgment`: it scores the records of a collection, and joins lists of solicitations. */
function judge(message: string): unknown {
  const { records, inputs } = JSON.parse(message) as Json;
  // With records it scores by title: 85 if it contains "signs", otherwise 20.
  if (records) {
    return listOf(records).map(({ key, externalId, title }) => {
      return { key, externalId, score: /signs/.test(String(title)) ? 85 : 20, rationale: 'By its title.' };
    });
  }
  // An entry without a sourceId is treated as a web hit, with its URL as the external id.
  const found = listOf(Object.values(inputs as Json).flat()).map((entry) =>
    entry.sourceId
      ? entry
      : { sourceId: 'public-web', externalId: entry.url, url: entry.url, title: entry.title },
  );
  // One entry is left per external id: the map keeps the place of the first but the content of the
  // last.
  return { items: [...new Map(found.map((entry) => [entry.externalId, entry])).values()] };
}

/** Answers a request in Anthropic's form. */
export function answerAsBriefed({ body, tools, prompt }: ModelRequest): Part[] {
  const system = textOf(body.system);
  if (system.includes('one step of an automated workflow')) return [JSON.stringify(judge(prompt))];
  const messages = listOf(body.messages);
  const asked = textOf(messages[0]?.content);
  const briefing = withoutNotes(asked);
  if (!briefing.startsWith('# Goal')) return ['{}'];
  // Gathers the texts of the tool results in message order, which must match the order in which
  // the work yields its calls.
  const results = messages
    .flatMap(({ content }) => listOf(content))
    .flatMap(({ type, content }) => (type === 'tool_result' ? textOf(content) : []));
  try {
    // The first message is joined to the system text, so the product sentence is found in either.
    return replay(new Agent(briefing, `${system}\n${asked}`, tools).work(), results);
  } catch (error) {
    // A throw in the work becomes the model's answer, so the run sees the reason as text.
    return [`I cannot go on. ${String(error)}`];
  }
}
