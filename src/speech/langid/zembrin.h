/* Names the language of a stretch of sound, of which it takes two seconds at least:
 *
 *   LidModel* model = zembrin_load(image, size);  // what zembrin.bin holds; then free it
 *   float* likely = malloc(zembrin_num_languages(model) * sizeof(float));
 *   if (zembrin_predict(model, samples, count, 16000, 0, likely) == 0) {
 *     // It is zembrin_language(model, i) with a probability of likely[i].
 *   }
 *   zembrin_free(model);
 *
 * Samples are those of one channel, from -1 to 1, and `rate` says how many make a second: 1000 to
 * 768000. Only the first 30 seconds are heard.
 *
 * Functions that return an int answer 0. They answer -1 and leave `out` as it was when a pointer
 * is null, the rate is another, or memory is short. Any number of threads may use a model at once,
 * but not while one of them sets its threads or frees it. */
#ifndef ZEMBRIN_H
#define ZEMBRIN_H

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct LidModel LidModel;

/* Null when the image is damaged or memory is short. */
LidModel* zembrin_load(const uint8_t* image, size_t size);
void zembrin_free(LidModel* model);

uint32_t zembrin_num_languages(const LidModel* model);
/* The language's code, such as "en", until the model is freed. Null when there are fewer. */
const char* zembrin_language(const LidModel* model, uint32_t index);

/* Writes a probability for each language; their sum is 1. With `full_window` the model hears 30
 * seconds however short the sound is, which takes as long. */
int zembrin_predict(const LidModel* model, const float* samples, size_t count, uint32_t rate,
                    int full_window, float* out);

/* The same, to the last bit, on as many threads as were set. The caller's is one of them. */
int zembrin_predict_parallel(const LidModel* model, const float* samples, size_t count,
                             uint32_t rate, int full_window, float* out);
void zembrin_set_threads(LidModel* model, uint32_t threads);

/* For callers who know which languages are possible: `codes` names them, as in "en,pt-BR". Each
 * other language's probability goes to the likeliest of these that is close to it or else to the
 * language "other", if the model has that. When it knows none of them, nothing changes. */
int zembrin_restrict(const LidModel* model, const float* probabilities, const char* codes,
                     float* out);

/* Writes what the model hears in 30 seconds: for each of its bands 3000 levels. */
int zembrin_log_mel(const LidModel* model, const float* samples, size_t count, uint32_t rate,
                    float* out);

#ifdef __cplusplus
}
#endif

#endif
