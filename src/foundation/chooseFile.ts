/**
 * Asks the user for files, by the system's own chooser. To be called straight from a tap. None when they think better of it. The
 * field belongs to no screen: whatever has been left meanwhile, the files are there.
 */
export function chooseFiles(accept: string, multiple = true): Promise<File[]> {
  const field = Object.assign(document.createElement('input'), { type: 'file', accept, multiple, hidden: true });
  // Some browsers forget a field that is not in the page.
  document.body.append(field);
  return new Promise((done) => {
    const answer = () => {
      field.remove();
      done([...(field.files ?? [])]);
    };
    field.addEventListener('change', answer);
    field.addEventListener('cancel', answer);
    field.click();
  });
}

export const chooseFile = async (accept: string): Promise<File | null> => (await chooseFiles(accept, false))[0] ?? null;

export const PICTURE_FILES = 'image/*,.png,.jpg,.jpeg,.webp,.heic,.heif';
