-- The tables of the shared memory. Every machine runs this whenever it connects, two of them perhaps at once.
SELECT pg_advisory_xact_lock(2054122614, 1);

CREATE TABLE IF NOT EXISTS shared_memory (
  id bigint GENERATED ALWAYS AS IDENTITY PRIMARY KEY,
  content text NOT NULL,
  content_hash text NOT NULL UNIQUE,
  kind text NOT NULL DEFAULT 'normal',
  source text,
  scope text NOT NULL DEFAULT 'global',
  node_id text,
  importance double precision NOT NULL DEFAULT 0.5,
  status text NOT NULL DEFAULT 'active',
  access_count integer NOT NULL DEFAULT 0,
  last_used_at timestamptz,
  updated_at timestamptz NOT NULL DEFAULT now()
);

CREATE TABLE IF NOT EXISTS memory_nodes (
  node_id text PRIMARY KEY,
  hostname text,
  client_version text,
  last_seen_at timestamptz
);

CREATE TABLE IF NOT EXISTS memory_consolidations (
  id bigint GENERATED ALWAYS AS IDENTITY PRIMARY KEY,
  node_id text,
  trigger text,
  finished_at timestamptz,
  scanned integer,
  merged integer,
  created integer,
  model text,
  error text
);

DO $$
DECLARE
  wanted text;
BEGIN
  FOREACH wanted IN ARRAY ARRAY['pg_trgm', 'vector'] LOOP
    BEGIN
      EXECUTE format('CREATE EXTENSION IF NOT EXISTS %I', wanted);
    EXCEPTION WHEN OTHERS THEN
      NULL; -- the server lacks it, or this user may not install it: recall does without
    END;
  END LOOP;

  IF EXISTS (SELECT FROM pg_extension WHERE extname = 'vector')
    AND NOT EXISTS (SELECT FROM pg_attribute WHERE attrelid = 'shared_memory'::regclass AND attname = 'embedding')
  THEN
    ALTER TABLE shared_memory
      ADD COLUMN embedding vector,
      ADD COLUMN embedding_model text,
      ADD COLUMN embedding_dim integer;
  END IF;
END $$;
