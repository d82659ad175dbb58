import { expect, test } from 'vitest';
import { blockSelfText } from '#shared/documents/index.ts';
import type { OutlineSection } from '#shared/schemas/artifact.ts';
import { composeSections } from './composeSections.ts';

test('a letter stands as it was written, and a new one takes its place', () => {
  const section = (status: OutlineSection['status']): OutlineSection => ({
    id: 'letter',
    title: 'Night lighting',
    description: '',
    keyPoints: [],
    dataSources: [],
    status,
    order: 0,
  });
  const write = (prior: Parameters<typeof composeSections>[0], target: OutlineSection, text: string) =>
    composeSections(prior, [target], target, text);
  const first = write([], section('pending'), 'Dear Mei,\n\nBest regards,\nSam');
  expect(first.blocks.map((block) => [block.type, blockSelfText(block)])).toEqual([
    ['paragraph', 'Dear Mei,'],
    ['paragraph', 'Best regards,\nSam'],
  ]);
  const second = write(first.blocks, section('drafted'), 'Hello Mei');
  expect([second.blocks.map(blockSelfText), second.replacesText]).toEqual([['Hello Mei'], true]);
});
