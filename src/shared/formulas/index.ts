export { evaluateFormula } from './evaluateFormula.ts';
export { FORMULA_FUNCTIONS } from './formulaFunctions.ts';
export { flattenNumbers, FormulaError } from './formulaValues.ts';
export { parseFormula, walk } from './parseFormula.ts';
