export { analyzeDerivedExpression, RICH_FORM_FUNCTIONS } from './analyzeDerivedExpression.ts';
export { normalizeFormula } from './normalizeFormula.ts';
