// Before the version of `node` in package.json is raised: prints the newest one of a major number that can be fetched
// for every kind of machine. The packages are published one by one, and many versions lack some.
import { execFileSync } from 'node:child_process';
import { nodePackage } from './findNode.js';

const machines = [
  ['linux', 'x64'],
  ['linux', 'arm64'],
  ['darwin', 'x64'],
  ['darwin', 'arm64'],
  ['win32', 'x64'],
];

const major = process.argv[2] ?? '24';
const published = machines.map(([platform, arch]) => {
  const question = ['view', nodePackage(platform, arch), 'versions', '--json'];
  const answer = execFileSync('npm', question, { encoding: 'utf8', shell: process.platform === 'win32' });
  return new Set(JSON.parse(answer));
});
const inAll = [...published[0]].filter(
  (version) => version.startsWith(`${major}.`) && published.every((versions) => versions.has(version)),
);
console.log(inAll.at(-1) ?? `No version ${major} can be fetched for every kind of machine.`);
