import { getCatalogEntry } from '#shared/schemas/modelCatalog.ts';

/** The vendors' names for one release of a model, or for its newest one. */
const RELEASE = /-(?:latest|\d{8}|\d{4}-\d{2}-\d{2})$/;

/** The catalog's id for a stored model id, which may name a release. */
export function resolveStoredModelId(id: string): string {
  const current = id.replace(/^models\//, '').replace(RELEASE, '');
  return !getCatalogEntry(id) && getCatalogEntry(current) ? current : id;
}

/** Older models that the catalog does not list and that think before they answer. */
const THINKING_FAMILIES = ['claude-opus-4', 'claude-sonnet-4', 'claude-3-7-sonnet'];

export function modelSupportsThinking(model: string): boolean {
  return (
    getCatalogEntry(model)?.capabilities.thinking ??
    THINKING_FAMILIES.some((family) => model.startsWith(family))
  );
}
