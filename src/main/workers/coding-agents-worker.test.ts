import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { codingAgentsSectionSchema } from '#shared/schemas/codingAgentsSection.ts';
import { answerCodingRequest } from './coding-agents/answerCodingRequest.ts';
import { ownerOf } from './coding-agents/gitLocation.ts';
import { parseAgentFile } from './coding-agents/repositoryAgents.ts';
import { scanCodingLogs, type CodingLogPaths } from './coding-agents/scanCodingLogs.ts';
import { spread } from './coding-agents/countWork.ts';

const NOW = Date.parse('2026-03-20T12:00:00.000Z');
let folder: string;
let paths: CodingLogPaths;
let work: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tavrin-coding-'));
  paths = {
    claudeProjectsDir: join(folder, 'claude'),
    codexDirs: [join(folder, 'codex')],
    cachePath: join(folder, 'data/usage-cache.json'),
  };
  work = join(folder, 'shop');
  write('shop/.claude/agents/seo.md', '---\nname: seo\ndescription: "Writes product pages"\n---\nPrompt');
  const git = (...args: string[]) => execFileSync('git', ['-C', work, ...args]);
  git('init', '-q');
  git('remote', 'add', 'origin', 'git@github.com:Acme/shop.git');
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

function write(name: string, content: string | object[], time = NOW) {
  const path = join(folder, name);
  mkdirSync(dirname(path), { recursive: true });
  const text =
    typeof content === 'string' ? content : content.map((record) => JSON.stringify(record)).join('\n');
  writeFileSync(path, text);
  utimesSync(path, time / 1000, time / 1000);
}

const DAY = '2026-03-18T23:59:59.000Z';
const usage = { input_tokens: 1000, output_tokens: 100, cache_read_input_tokens: 2000 };
const reply = (id: string, model: string, content: object[] = []) => ({
  type: 'assistant',
  timestamp: DAY,
  cwd: work,
  version: '2.1.0',
  message: {
    id,
    model,
    usage,
    content,
  },
});
const agent = (type?: string) => ({
  type: 'tool_use',
  name: 'Task',
  input: { subagent_type: type, prompt: 'SECRET' },
});

/** 1000 input, 2000 read from the cache, 100 output at 3, 0.3 and 15 dollars a million. */
const SONNET_MICROS = 3000 + 600 + 1500;

const report = async (allowedOwners = ['github.com/acme']) => {
  const answer = await answerCodingRequest({ mode: 'report', paths, now: NOW, allowedOwners });
  const json = answer.ok ? answer.json : '';
  return { json, section: codingAgentsSectionSchema.parse(JSON.parse(json)) };
};

test("only work in the company's repositories is counted, each reply once, and no text leaves", async () => {
  write('claude/-shop/s1.jsonl', [
    reply('a', 'claude-sonnet-4-6', [agent('seo'), agent('Explore'), agent('my-private-helper'), agent()]),
    reply('a', 'claude-sonnet-4-6'),
    { type: 'user', timestamp: DAY, message: { content: 'SECRET' } },
    { type: 'cost-state', modelUsage: { 'acme-1': { costUSD: 0.5 } } },
  ]);
  write('claude/-shop/s1/subagents/agent-1.jsonl', [reply('b', 'acme-1'), reply('c', 'claude-sonnet-4-6')]);
  write('claude/-home/s2.jsonl', [{ ...reply('d', 'claude-sonnet-4-6'), cwd: folder }]);
  write('claude/-shop/broken.jsonl', 'no JSON');
  write('claude/-shop/empty.jsonl', '');
  write('claude/-shop/old.jsonl', [reply('e', 'claude-sonnet-4-6')], NOW - 100 * 86_400_000);

  const { json, section } = await report();
  expect(section).toMatchObject({
    windowStart: '2025-12-19',
    windowEnd: '2026-03-20',
    excludedSessions: 1,
    tools: [
      {
        tool: 'claude_code',
        versions: ['2.1.0'],
        filesRead: 5,
        filesUnrecognized: 1,
      },
    ],
    days: [
      {
        day: '2026-03-18',
        sessions: 1,
        costUsdMicros: 2 * SONNET_MICROS + 5e5,
        unpricedTokens: 0,
        agentRuns: 4,
      },
    ],
  });
  expect(section.models.map(({ model, priced, days }) => [model, priced, days])).toEqual([
    ['claude-sonnet-4-6', true, [[89, 2 * SONNET_MICROS, 6200]]],
    ['acme-1', true, [[89, 500_000, 3100]]],
  ]);
  expect(section.agents).toEqual([
    { name: 'seo', source: 'repository', description: 'Writes product pages', days: [[89, 1]] },
    { name: 'Explore', source: 'builtin', description: null, days: [[89, 1]] },
    { name: 'other', source: 'other', description: null, days: [[89, 1]] },
    { name: 'general-purpose', source: 'builtin', description: null, days: [[89, 1]] },
  ]);
  for (const secret of ['SECRET', folder, 'shop', 'my-private-helper']) expect(json).not.toContain(secret);
  expect((await report(['github.com/other'])).section).toMatchObject({
    excludedSessions: 2,
    days: [],
    agents: [],
  });
});

test('Codex sessions count by their usage records, older ones by their token counts', async () => {
  const meta = (id: string, more = {}) => ({
    type: 'session_meta',
    payload: {
      id,
      timestamp: DAY,
      cwd: '/gone',
      source: 'cli',
      cli_version: '0.9.0',
      git: { repository_url: 'https://github.com/acme/shop' },
      ...more,
    },
  });
  const context = { type: 'turn_context', payload: { turn_id: 't', model: 'gpt-5-codex' } };
  const tokens = { input_tokens: 1000, cached_input_tokens: 600, output_tokens: 100 };
  const count = {
    type: 'event_msg',
    timestamp: DAY,
    payload: { type: 'token_count', info: { last_token_usage: tokens } },
  };
  const record = { type: 'token_usage_record', timestamp: DAY, payload: { turn_id: 't', usage: tokens } };
  write('codex/2026/03/18/new.jsonl', [meta('new'), context, count, record, count]);
  write('codex/old.jsonl', [meta('old'), context, count]);
  write('codex/helper.jsonl', [meta('h', { thread_source: 'subagent' })]);
  write('codex/1/2/3/4/deeper.jsonl', [meta('deeper')]);

  // 400 fresh and 600 cached tokens, 100 written, at 1.25, 0.125 and 10 dollars a million.
  const micros = 1575;
  expect((await report()).section).toMatchObject({
    tools: [{ tool: 'codex', versions: ['0.9.0'], filesRead: 3, filesUnrecognized: 0 }],
    days: [{ day: '2026-03-18', tool: 'codex', sessions: 2, costUsdMicros: 2 * micros, agentRuns: 0 }],
  });
});

test('a log is read again only when it changed, and counts on when it is gone', async () => {
  write('claude/p/a.jsonl', [reply('a', 'claude-sonnet-4-6')]);
  const options = {
    ...paths,
    now: NOW,
    locate: async () => ({ url: 'https://github.com/acme/x', root: null }),
  };
  await scanCodingLogs(options);
  const replyCount = async (now = NOW) => {
    const { summaries } = await scanCodingLogs({
      ...options,
      now,
      locate: async () => ({ url: null, root: null }),
    });
    return summaries.map(({ models }) => models['claude-sonnet-4-6']?.['2026-03-18']?.replies);
  };
  // Other content of the same length and time would be a mistake of this test, not of the scan.
  write('claude/p/a.jsonl', [reply('b', 'claude-sonnet-4-6')]);
  expect(await replyCount()).toEqual([1]);
  write('claude/p/a.jsonl', [reply('a', 'claude-sonnet-4-6'), reply('b', 'claude-sonnet-4-6')]);
  expect(await replyCount()).toEqual([2]);
  rmSync(join(folder, 'claude'), { recursive: true });
  expect(await replyCount()).toEqual([2]);
  const days = 86_400_000;
  const later = await scanCodingLogs({
    ...options,
    now: NOW + 2 * days,
    locate: async () => ({ url: null, root: null }),
  });
  expect([...later.locations.values()]).toEqual([{ url: 'https://github.com/acme/x', root: null }]);
  expect(await replyCount(NOW + 100 * days)).toEqual([]);
  expect(JSON.parse(readFileSync(paths.cachePath, 'utf8'))).toMatchObject({ files: {} });
});

test('access tokens in the addresses of repositories are not kept', async () => {
  const address = 'https://ann:SECRET@github.com/Acme/shop';
  execFileSync('git', ['-C', work, 'remote', 'set-url', 'origin', address]);
  write('claude/p/a.jsonl', [reply('a', 'm')]);
  const git = { repository_url: address };
  write('codex/b.jsonl', [
    { type: 'session_meta', payload: { id: 'b', timestamp: DAY, source: 'cli', git } },
  ]);
  const answer = await answerCodingRequest({ mode: 'preview', paths, now: NOW });
  expect(answer.ok && JSON.parse(answer.json)).toMatchObject({
    owners: [{ owner: 'github.com/acme', sessions: 2 }],
  });
  expect(readFileSync(paths.cachePath, 'utf8')).not.toContain('SECRET');
});

test('the member sees whose repositories their sessions were in', async () => {
  write('claude/p/a.jsonl', [reply('a', 'm')]);
  write('claude/p/b.jsonl', [reply('a', 'm')]);
  write('claude/p/c.jsonl', [{ ...reply('a', 'm'), cwd: folder }]);
  const answer = await answerCodingRequest({ mode: 'preview', paths, now: NOW });
  expect(answer.ok && JSON.parse(answer.json)).toEqual({
    owners: [{ owner: 'github.com/acme', sessions: 2 }],
    noRemoteSessions: 1,
    sessions: { claude_code: 3, codex: 0 },
  });
});

describe('a busy quarter', () => {
  test('fits: rare models and agents are counted together, early weeks are left out', async () => {
    const models = Array.from({ length: 60 }, (_, index) => `model-with-a-rather-long-name-${index}`);
    for (let index = 0; index < 92; index++) {
      const timestamp = new Date(NOW - index * 86_400_000).toISOString();
      const replies = models.map((model) => ({
        ...reply(model, model, [agent(`agent-${index}`)]),
        timestamp,
      }));
      write(`claude/p/${index}.jsonl`, replies);
    }
    for (let index = 0; index < 92; index++) write(`shop/.claude/agents/agent-${index}.md`, '');
    const { json, section } = await report();
    expect(Buffer.byteLength(json)).toBeLessThanOrEqual(122_880);
    expect(section.models).toHaveLength(21);
    expect(section.models.at(-1)?.model).toBe('other-models');
    expect(section.agents).toHaveLength(54);
    expect(section.agents.map(({ source }) => source)).toContain('other');
  });
});

test.each([
  ['git@github.com:Acme/shop.git', 'github.com/acme'],
  ['git@git.acme.example:/team/sub/shop.git', 'git.acme.example/team'],
  ['https://user:token@GitHub.com/Acme/shop', 'github.com/acme'],
  ['ssh://git@github.com:22/acme/shop.git', 'github.com/acme'],
  ['https://github.com', null],
  ['/srv/git/shop.git', null],
  [null, null],
])('%s belongs to %s', (address, owner) => {
  expect(ownerOf(address)).toBe(owner);
});

test('whole numbers are shared out whole', () => {
  const even = new Map([
    ['a', 1],
    ['b', 1],
    ['c', 1],
  ]);
  expect([...spread(10, even).values()]).toEqual([4, 3, 3]);
  expect(spread(0, even).size + spread(5, new Map([['a', 0]])).size).toBe(0);
});

test('agent files give a name and a short description', () => {
  const long = `---\r\ndescription: '${'word '.repeat(60)}'\r\n---\r\n`;
  const description = parseAgentFile(long, 'from-the-file')?.description;
  expect(description).toMatch(/^(word )+word…$/);
  expect(description!.length).toBeLessThanOrEqual(200);
  expect(parseAgentFile('no front matter', 'plain')).toEqual({ name: 'plain', description: null });
  expect(parseAgentFile('---\nname: two words\n---', 'x')).toBeNull();
});
