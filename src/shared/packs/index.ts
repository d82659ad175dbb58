export * from './records/recordCards.ts';
export * from './records/recordTypes.ts';
export { SKILL_LABELS } from './skillLabels.ts';
