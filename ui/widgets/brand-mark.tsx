/** The mark for the smallest sizes, in the theme's accent. Larger ones are pictures, see `BRAND_LOGOS`. */
export function BrandMark() {
  return (
    <svg className="hvk-mark" viewBox="32 32 448 448" aria-hidden focusable="false">
      <path d="M49.8 173.9A222 222 0 0 1 462.2 173.9C393.6 181.3 324.8 181.3 256 181.3S118.4 181.3 49.8 173.9ZM34.1 262.7C118.4 255.3 173.4 255.3 212 255.3Q219 255.3 219 262.3C219 355.9 218 411.4 211.6 473.5A222 222 0 0 1 34.1 262.7ZM477.9 262.7C393.6 255.3 338.6 255.3 300 255.3Q293 255.3 293 262.3C293 355.9 294 411.4 300.4 473.5A222 222 0 0 0 477.9 262.7Z" />
    </svg>
  );
}
