/**
 * Asks the user for one file, by the system's own chooser. To be called straight from a tap. Null when they think better of it.
 * The field belongs to no screen: whatever has been left meanwhile, the file is there.
 */
export function chooseFile(accept: string): Promise<File | null> {
  const field = Object.assign(document.createElement('input'), { type: 'file', accept, hidden: true });
  // Some browsers forget a field that is not in the page.
  document.body.append(field);
  return new Promise((done) => {
    const answer = () => {
      field.remove();
      done(field.files?.[0] ?? null);
    };
    field.addEventListener('change', answer);
    field.addEventListener('cancel', answer);
    field.click();
  });
}

export const PICTURE_FILES = 'image/*,.png,.jpg,.jpeg,.webp,.heic,.heif';
