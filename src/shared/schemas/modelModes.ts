/** What an owner may choose in place of a model. Resolved to a model before each call. */
export const TAVRIN_AUTO = 'tavrin-auto';
/** As `tavrin-auto`, and the request goes to no other host than the private one. */
export const TAVRIN_PRIVATE = 'tavrin-private';

export type ModelMode = typeof TAVRIN_AUTO | typeof TAVRIN_PRIVATE;

/** The model behind both modes. */
export const GLM_5_3 = 'accounts/fireworks/models/glm-5p3';

export function isModeSentinel(value: string | null | undefined): value is ModelMode {
  return value === TAVRIN_AUTO || value === TAVRIN_PRIVATE;
}
