export {
  evaluateFormula,
  type FormulaNode,
  type FormulaScope,
  type ReferenceUse,
  valueAsText,
  valueOrError,
} from './evaluateFormula.ts';
export { evaluateOverNames } from './evaluateOverNames.ts';
export { FORMULA_FUNCTIONS, type FormulaFunction } from './formulaFunctions.ts';
export {
  asWritten,
  attempt,
  eachCell,
  flattenToNumbers,
  FormulaError,
  single,
  toNumber,
  toText,
  toTruth,
  UnknownNameError,
} from './formulaValues.ts';
export { parseFormula, walk } from './parseFormula.ts';
