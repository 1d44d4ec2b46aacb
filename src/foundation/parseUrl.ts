/** Null for what is no address. (`URL.parse` is younger than some browsers that people have.) */
export function parseUrl(text: string, base?: string): URL | null {
  try {
    return new URL(text, base);
  } catch {
    return null;
  }
}
