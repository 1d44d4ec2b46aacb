const [KB, MB, GB] = [1_024, 1_048_576, 1_073_741_824];

/** A file size for people, such as "1.5 MB". */
export function fileSizeText(bytes: number, gbDecimals = 1): string {
  if (bytes >= GB) return `${(bytes / GB).toFixed(gbDecimals)} GB`;
  return bytes >= MB ? `${(bytes / MB).toFixed(1)} MB` : `${(bytes / KB).toFixed(1)} KB`;
}
