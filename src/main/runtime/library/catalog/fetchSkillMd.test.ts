/*
 * Runs the fetcher against a real HTTP server on loopback and the parser against strings. For
 * fetching, each case hands the shared host an answer, calls fetchSkillMd and then checks both the
 * result and the paths that were requested, so a second request or a followed redirect would show
 * up. The parser cases need no host.
 */
import type { RequestListener } from 'node:http';
import { expect, it, vi } from 'vitest';
import { fetchSkillMd, MAX_BYTES } from './fetchSkillMd.ts';
import { parseSkillMd } from './parseSkillMd.ts';
import { REVISION, useSkillsHost } from './skillsHost.fixture.ts';

const host = useSkillsHost();
const file = { repo: 'some/skills', path: '/a/SKILL.md', sourceRevision: REVISION };

/**
 * Builds a listener from a fixed answer. Each chunk gets its own write, so a case can split a body
 * at a chosen byte.
 */
const sends =
  (
    status: number,
    headers: Record<string, string | number>,
    ...chunks: (string | Buffer)[]
  ): RequestListener =>
  (_request, response) => {
    response.writeHead(status, headers);
    for (const chunk of chunks) response.write(chunk);
    response.end();
  };
const bytes = (size: number) => Buffer.alloc(size, 'x');

/**
 * Compared by identity below: a case must use this very object to get the short time limit. An
 * equal copy would wait the full 10 seconds.
 */
const TIMED_OUT = { ok: false, reason: 'offline', detail: 'timed out' };

// The two bytes of 'ä' come in separate chunks, which only reads right if the bytes are joined
// before they are decoded. The size cases sit on both sides of the limit: 524288 bytes pass,
// 524289 do not.
it.each<[string, RequestListener, object]>([
  [
    'a text cut within a letter',
    sends(200, {}, Buffer.from([0xc3]), Buffer.from([0xa4])),
    { ok: true, text: 'ä' },
  ],
  ['the largest file', sends(200, {}, bytes(MAX_BYTES)), { ok: true, text: 'x'.repeat(MAX_BYTES) }],
  ['one byte more', sends(200, {}, bytes(MAX_BYTES), 'x'), { ok: false, reason: 'too_large' }],
  [
    'a size that is too large',
    sends(200, { 'Content-Length': MAX_BYTES + 1 }),
    { ok: false, reason: 'too_large' },
  ],
  ['a redirect', sends(302, { Location: '/elsewhere' }), { ok: false, reason: 'offline' }],
  ['nothing there', sends(404, {}), { ok: false, reason: 'not_found' }],
  ['a fault', sends(503, {}), { ok: false, reason: 'error', detail: 'HTTP 503' }],
  ['a page', sends(200, { 'Content-Type': 'Text/HTML' }, '<html>'), { ok: false, reason: 'bad_content' }],
  ['silence', () => {}, TIMED_OUT],
  ['a text that stops', (_request, response) => void response.writeHead(200).write('---'), TIMED_OUT],
])('reads or refuses %s', async (_case, answer, expected) => {
  host.answer = answer;
  expect(await fetchSkillMd(file, expected === TIMED_OUT ? 300 : undefined)).toMatchObject(expected);
  expect(host.paths).toEqual([`/some/skills/${REVISION}/a/SKILL.md`]);
});

// Both refusals must come before any request, hence the empty list of paths. The stubbed address
// stays until the fixture's afterAll, so tests that fetch belong above this one.
it('asks no host that could be overheard, and for no file outside the commit', async () => {
  expect(await fetchSkillMd({ ...file, path: '../main/SKILL.md' })).toMatchObject({ reason: 'error' });
  vi.stubEnv('TAVRIN_SKILLS_URL', 'http://files.test');
  expect(await fetchSkillMd(file)).toMatchObject({ detail: 'host not allowed: files.test' });
  expect(host.paths).toEqual([]);
});

it('splits a file into its frontmatter and its instructions', () => {
  // Covers a byte order mark, a space after the fence, Windows line ends, a key the schema does
  // not name and a second '---' that belongs to the body.
  const text = '\uFEFF--- \r\nname: x\r\nallowed: [a]\r\n---\r\n\r\n# Do\r\n---\r\nit  \r\n\r\n';
  expect(parseSkillMd(text)).toEqual({
    frontmatter: { name: 'x', description: '', allowed: ['a'] },
    body: '# Do\n---\nit',
  });
});

it.each([
  ['# Heading', 'SKILL.md is missing its YAML frontmatter fence'],
  ['---\nname: x', 'SKILL.md frontmatter block is unterminated'],
  ['---\nname: [x\n---\n', /^Invalid YAML frontmatter: ./],
  ['---\n\n---\n', 'SKILL.md frontmatter is empty or not a mapping'],
  ['---\nname: ""\n---\n', /name/],
])('refuses %j', (text, message) => {
  expect(() => parseSkillMd(text)).toThrow(message);
});
