import { getCatalogEntry } from '#shared/schemas/modelCatalog.ts';
import { GLM_5_3, TAVRIN_PRIVATE, type ModelMode } from '#shared/schemas/modelModes.ts';

const isFireworksModel = (model: string): boolean => getCatalogEntry(model)?.provider === 'fireworks';

/** The model behind a mode. A private turn fails rather than go to another host. */
export function resolveMode(sentinel: ModelMode): { model: string; private: boolean } {
  if (sentinel !== TAVRIN_PRIVATE) return { model: GLM_5_3, private: false };
  if (!isFireworksModel(GLM_5_3)) {
    throw new Error('Tavrin Private resolved to a non-Fireworks model — refusing to route (fail-closed).');
  }
  return { model: GLM_5_3, private: true };
}
