import { expect, it } from 'vitest';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { findSecret } from './findSecret.ts';
import { scanConnection } from './scanPackage.ts';

const drawn = 'q7Lm2Xv9Tb4Rk8Wd1Zp6Hs3Nc5Yf0Ja2Ge';

it.each([
  [`key sk-proj-${drawn}`, 'an OpenAI API key'],
  [`AIza${drawn}`, 'a Google API key'],
  [`ghp_${drawn}`, 'a GitHub token'],
  [`Use the Shopify key shpat_${drawn}`, 'a Shopify key'],
  [`gsk_${drawn}`, 'a Groq API key'],
  [`key-${'0f'.repeat(16)}`, 'a Mailgun key'],
  [`AccountKey=${drawn.repeat(3).slice(0, 86)}==`, 'an Azure storage key'],
  ['postgres://ada:tulips@db.example/books', 'a password in an address'],
  [`Authorization: Bearer ${drawn}`, 'an access token'],
  ['The password is Tulips2024!', 'a password'],
  [`const apiKey = "${drawn}";`, 'a key or token'],
  ['Never ask for the password: customers reset it themselves.', undefined],
  ['password: {{credential:bank2/password}}', undefined],
  ['const token = args.accessToken2OfTheUser;', undefined],
  ['https://news.example/sk-hynix-posts-2026-record-profit and task-1234567890123456789012', undefined],
])('%s', (text, what) => {
  const found = findSecret(text);
  expect(found?.what).toBe(what);
  expect(found?.masked ?? '').not.toMatch(/tulip|Xv9/i);
});

const stdio = (args: string[], env = {}): ConnectionConfig => ({
  transport: 'stdio',
  command: 'run',
  args,
  env,
});
const http = (headers: Record<string, string>): ConnectionConfig => ({
  transport: 'http',
  url: 'https://a.example',
  headers,
});

it.each([
  [stdio(['--token=abcdefgh'], { A_KEY: 'abcdefgh' }), '--token in the command'],
  [stdio(['--api-key', 'abcdefgh']), '--api-key in the command'],
  [stdio(['-e', 'DB_PASSWORD=abcdefgh']), 'DB_PASSWORD in the command'],
  [stdio(['--token=abc', '--token-file', '/etc/tokens/a'], { a_token: 'abcdefg', B_KEY: '' }), undefined],
  [stdio([], { a_token: 'abcdefgh' }), 'a_token in the environment'],
  [http({ Team: 'a'.repeat(15) }), undefined],
  [http({ Team: 'a'.repeat(16) }), 'Team header'],
])('a connection with %j', (config, what) => {
  expect(scanConnection({ slug: 'c', name: 'C', type: 'C', description: '', config })?.what).toBe(what);
});
