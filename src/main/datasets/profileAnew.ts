import type { DatasetMetadata } from '#shared/schemas/dataset.ts';
import { contentFields } from './datasetRecords.ts';
import { TableDescriptionSchema } from './importDataset.ts';
import { LONG_JOB_TIMEOUT_MS } from './limits.ts';
import { runEngineJob } from './runEngineJob.ts';
import { datasetByteSize, whileReading } from './sidecarFiles.ts';

/** What a dataset's table holds now. What its import warned of still holds, since nothing else changes the rows. */
export const profileAnew = ({ storagePath, profile: before }: DatasetMetadata, signal?: AbortSignal) =>
  whileReading([storagePath], async () => {
    const { schema, profile } = await runEngineJob({ kind: 'profile', storagePath }, TableDescriptionSchema, {
      timeoutMs: LONG_JOB_TIMEOUT_MS,
      signal,
    });
    const fileWarnings = [...new Set([before, profile].flatMap((one) => one.fileWarnings ?? []))];
    const warnings = [...new Set([...fileWarnings, ...profile.warnings])];
    const { reading } = before;
    return contentFields(
      schema,
      { ...profile, warnings, fileWarnings, reading },
      datasetByteSize(storagePath),
    );
  });
