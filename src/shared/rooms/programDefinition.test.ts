/*
 * Checks how stored faces become a program's faces and which of them then speaks for a label or an
 * agent. The helpers build a minimal stored program and pass it through `toProgramDefinition`, so
 * the cases run on compiled faces, not on stored ones.
 */
import { expect, it } from 'vitest';
import { personaForAgent, resolvePersona, type StoredPersona } from './persona.ts';
import { toProgramDefinition, withOneFace } from './programDefinition.ts';

const face = (name: string, more: Partial<StoredPersona> = {}) => ({
  name,
  role: name,
  iconKey: 'user',
  colorKey: 'teal',
  ...more,
});
const programOf = (personas: StoredPersona[], more = {}) =>
  toProgramDefinition({
    id: 'p',
    name: 'P',
    roomHandle: '#p',
    description: '',
    usesCompanyState: false,
    personas,
    ...more,
  });

it('finds the face of a label, also in a definition that has travelled as JSON', () => {
  const scout = face('Scout', { labelPattern: 'scan' });
  // The JSON round trip would turn a RegExp object into {}, so this holds only while the pattern
  // stays text.
  const speaker = (label: string, ...faces: StoredPersona[]) =>
    resolvePersona(label, JSON.parse(JSON.stringify(programOf(faces)))).name;
  expect(speaker('Daily SCAN', face('Lead'), scout)).toBe('Scout');
  // "(" does not compile, so its pattern is dropped. Broken then counts as a face without a
  // pattern, which comes before the first face as the fallback.
  expect(speaker('Other', scout, face('Broken', { labelPattern: '(' }))).toBe('Broken');
  // With a pattern on both faces and no match, the first face speaks.
  expect(speaker('Other', scout, face('Writer', { labelPattern: 'draft' }))).toBe('Scout');
  expect(speaker('Other')).toBe('Assistant');
});

it('gives an agent the face that names it before the one it is bound to, and that before its namesake', () => {
  const agent = { id: 'a', name: 'Ann' };
  const bound = [{ name: 'Bound', agentId: 'a' }];
  const faces = [face('Ann'), face('Bound'), face('Named', { agentTemplateNames: ['Ann'] })];
  // Each step removes the last face, and with it the strongest rule still in play, so the next one
  // shows.
  const played = [3, 2, 1, 0].map(
    (count) => personaForAgent(agent, programOf(faces.slice(0, count)), bound)?.name,
  );
  expect(played).toEqual(['Named', 'Bound', 'Ann', undefined]);
});

it('lets the lead speak for all agents of a room with one face', () => {
  const program = programOf([
    face('Lead', { labelPattern: 'x', agentTemplateNames: ['A'] }),
    face('Second', { agentTemplateNames: ['B', 'A'] }),
  ]);
  // `toBe` asks for the same object: without `oneFace` nothing is copied.
  expect(withOneFace(program)).toBe(program);
  const single = withOneFace({
    ...program,
    room: { oneFace: true, faceRole: 'All', gatePersona: resolvePersona('', program) },
  });
  expect(single.room).toEqual({ oneFace: true, faceRole: 'All' });
  // The lead loses its label pattern and takes over the agents of both faces, with the repeated A
  // kept once.
  expect(single.personas).toEqual([
    { ...face('Lead'), role: 'All', attribution: { agentTemplateNames: ['A', 'B'] } },
  ]);
});

it('serves neither the plan nor a work contract that is not valid', () => {
  // The plan is not copied at all, valid or not; the contract is parsed and dropped when that
  // fails.
  expect(programOf([], { workContract: { version: 1 }, operationalPlan: { team: [] } })).toEqual(
    programOf([]),
  );
});
