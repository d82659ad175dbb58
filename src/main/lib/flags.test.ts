/*
 * Checks how a flag is settled between its environment variable, the JSON text stored for the
 * workspace and its default. Which of the first two wins differs by family: the environment for
 * program and shell flags, the stored setting for authoring flags, and for onboarding it depends
 * on the flag. Each test stubs the variables it needs, and they are put back after it.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { upsertSetting } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import {
  getAuthoringFlag,
  getKnowledgeFlag,
  getOnboardingFlag,
  getProgramFlag,
  getShellFlag,
  getStagingMode,
  programFlagEnvOverride,
  setProgramFlag,
} from './flags.ts';

useTestDatabase();
afterEach(() => vi.unstubAllEnvs());

// Only the exact texts "1" and "0" work as a lever: " 0" is not trimmed, so the stored value
// decides. A stored 0 or a quoted "false" is valid JSON but no boolean, so the default, on,
// applies.
it.each([
  { lever: '0', stored: 'true', on: false, fixed: true },
  { lever: '1', stored: 'false', on: true, fixed: true },
  { lever: 'false', stored: 'true', on: true },
  { lever: ' 0', stored: 'true', on: true },
  { lever: '', stored: 'false', on: false },
  { stored: 'false', on: false },
  { stored: '0', on: true },
  { stored: '"false"', on: true },
  { stored: 'no JSON', on: true },
  { on: true },
])('a flag that is on by default: %j', ({ lever, stored, on, fixed = false }) => {
  // Without a lever in the row this unsets the variable, so that the shell that runs the tests
  // cannot decide the result.
  vi.stubEnv('TAVRIN_ONE_TEAMMATE', lever);
  if (stored !== undefined) upsertSetting('w', 'programs.oneTeammate', stored);
  expect(getProgramFlag('w', 'programs.oneTeammate')).toBe(on);
  expect(programFlagEnvOverride('programs.oneTeammate')).toEqual(
    fixed ? { value: on, lever: 'TAVRIN_ONE_TEAMMATE' } : null,
  );
});

it('stores a flag for one workspace', () => {
  setProgramFlag('w', 'programs.kelvaneDemo', true);
  // This flag is off by default, so the false for "other" shows that the write did not reach it.
  expect(['w', 'other'].map((id) => getProgramFlag(id, 'programs.kelvaneDemo'))).toEqual([true, false]);
});

it('lets the environment withdraw the set-up cards, but not force them', () => {
  upsertSetting('w', 'onboarding.fastStart', 'false');
  vi.stubEnv('TAVRIN_FAST_START', '1');
  expect(getOnboardingFlag('w', 'onboarding.fastStart')).toBe(false);
  upsertSetting('w', 'onboarding.fastStart', 'true');
  vi.stubEnv('TAVRIN_FAST_START', '0');
  expect(getOnboardingFlag('w', 'onboarding.fastStart')).toBe(false);
  vi.stubEnv('TAVRIN_FAST_START', undefined);
  // The first read above found "false". The write since then must show here, although stored
  // settings are read through keptUntilWrite.
  expect(getOnboardingFlag('w', 'onboarding.fastStart')).toBe(true);
});

it('reads the switches of the window in either direction', () => {
  upsertSetting('w', 'shell.library', 'false');
  vi.stubEnv('TAVRIN_LIBRARY', 'yes');
  // "yes" is no lever value, so the stored false stands; "1" below overrules it.
  expect(getShellFlag('w', 'shell.library')).toBe(false);
  vi.stubEnv('TAVRIN_LIBRARY', '1');
  vi.stubEnv('TAVRIN_ADVANCED_WIZARD', '1');
  expect(getShellFlag('w', 'shell.library')).toBe(true);
  expect(getOnboardingFlag('w', 'onboarding.advancedWizard')).toBe(true);
});

it('reads knowledge flags by their own defaults', () => {
  upsertSetting('w', 'knowledge.simpleTabs', '"false"');
  upsertSetting('w', 'knowledge.dualWrite', 'false');
  // The quoted text is no boolean and gives way to the default, true. For claimsSurfaces nothing
  // is stored, and its default is false.
  expect(getKnowledgeFlag('w', 'knowledge.simpleTabs')).toBe(true);
  expect(getKnowledgeFlag('w', 'knowledge.dualWrite')).toBe(false);
  expect(getKnowledgeFlag('w', 'knowledge.claimsSurfaces')).toBe(false);
});

// The bare word log is not valid JSON and ends as "off"; only the quoted form names the mode.
it.each([
  ['true', 'log'],
  ['"log"', 'log'],
  ['false', 'off'],
  ['"loud"', 'off'],
  ['log', 'off'],
])('reads the staging mode %s as %s', (stored, mode) => {
  upsertSetting('w', 'staging.criticAudit', stored);
  expect(getStagingMode('w')).toBe(mode);
});

// Any stored text shuts out the lever, even an unusable one: with lever "0", both 7 and { fall
// back to the default, on.
it.each([
  { on: true },
  { lever: '0', on: false },
  { lever: '1', stored: 'false', on: false },
  { lever: '0', stored: '7', on: true },
  { lever: '0', stored: '{', on: true },
])('an authoring flag follows its setting before its lever: %o', ({ lever, stored, on }) => {
  vi.stubEnv('TAVRIN_SINGLE_BUS', lever);
  if (stored) upsertSetting('w', 'authoring.single_bus', stored);
  expect(getAuthoringFlag('w', 'authoring.single_bus')).toBe(on);
});
