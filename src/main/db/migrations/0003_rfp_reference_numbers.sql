-- The number by which people speak of a bid: one more than the workspace's highest, given once.
CREATE TRIGGER rfp_opportunities_number AFTER INSERT ON rfp_opportunities
WHEN new.ref_number IS NULL BEGIN
  UPDATE rfp_opportunities
  SET ref_number = (
    SELECT coalesce(max(ref_number), 0) + 1 FROM rfp_opportunities WHERE workspace_id = new.workspace_id
  )
  WHERE id = new.id;
END;
--> statement-breakpoint
UPDATE rfp_opportunities
SET ref_number = numbered.ref_number
FROM (
  SELECT id, row_number() OVER (PARTITION BY workspace_id ORDER BY created_at, id) AS ref_number
  FROM rfp_opportunities
) AS numbered
WHERE numbered.id = rfp_opportunities.id;
