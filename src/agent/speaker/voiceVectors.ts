/** The number of components of a voice vector. */
export const EMBEDDING_DIM = 192;

/** For vectors of length 1, this is the cosine similarity. */
export function dotProduct(a: Float32Array, b: Float32Array): number {
  const length = Math.min(a.length, b.length);
  let sum = 0;
  for (let at = 0; at < length; at += 1) sum += (a[at] ?? 0) * (b[at] ?? 0);
  return sum;
}

/**
 * Returns the vector scaled to length 1. A vector without a length or direction is returned unchanged.
 */
export function toUnitLength(vector: Float32Array): Float32Array {
  const norm = Math.sqrt(dotProduct(vector, vector));
  return norm > 0 && Number.isFinite(norm) ? vector.map((value) => value / norm) : vector;
}
